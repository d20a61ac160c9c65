/**
 * Work requests in the cloud's database. Each change is one SQL statement, so if two desktops claim
 * the same request, only one succeeds.
 */
import type pg from "pg";
import type { Person } from "../sessions.ts";
import { SAMPLE_SOURCE_ID, type ShownRequest } from "./records.ts";

export type Requests = ReturnType<typeof openRequests>;

export interface StoredRequest extends Omit<ShownRequest, "result"> {
  readonly uploadKey: string | null;
  readonly resultMetadata: unknown;
}

export function openRequests(database: pg.Pool) {
  /**
   * Changes a request that is in one of the states `from`. Returns false if it is in another state.
   */
  const change = async (
    { orgId }: Person,
    id: string,
    from: readonly ShownRequest["status"][],
    assignments: string,
    ...values: readonly unknown[]
  ) => {
    const { rowCount } = await database.query(
      `update desktop_query_requests set updated_at = now(), ${assignments}
       where organization_id = $1 and id::text = $2 and status = any($3)`,
      [orgId, id, from, ...values],
    );
    return rowCount === 1;
  };
  const end = (caller: Person, id: string, assignments: string, value: unknown) =>
    change(caller, id, ["in_progress"], `completed_at = now(), ${assignments}`, value);

  return {
    async add(
      { orgId, userId }: Person,
      params: { readonly type: string; readonly [field: string]: unknown },
    ): Promise<string> {
      const { rows } = await database.query<{ id: string }>(
        `insert into desktop_query_requests
           (organization_id, requested_by, database_config_id, request_type, request_params, status, created_at, updated_at)
         values ($1, $2, $3, $4, $5, 'pending', now(), now()) returning id`,
        [orgId, userId, SAMPLE_SOURCE_ID, params.type, params],
      );
      return rows[0]!.id;
    },
    claim: (caller: Person, id: string) =>
      change(
        caller,
        id,
        ["pending"],
        "status = 'in_progress', picked_up_by = $4, picked_up_at = now()",
        caller.userId,
      ),
    complete: (caller: Person, id: string, metadata: unknown) =>
      end(caller, id, "status = 'completed', result_metadata = $4", metadata),
    fail: (caller: Person, id: string, message: string) =>
      end(caller, id, "status = 'failed', error_message = $4", message),
    cancel: (caller: Person, id: string) =>
      change(caller, id, ["pending", "in_progress"], "status = 'canceled'"),

    /** Returns the newest requests of the person's organisation, newest first. */
    async list({ orgId }: Person, limit: number): Promise<StoredRequest[]> {
      const { rows } = await database.query<StoredRequest>(
        `select id, status, request_params->>'sql' as sql, request_params->>'uploadKey' as "uploadKey",
           error_message as "errorMessage", result_metadata as "resultMetadata"
         from desktop_query_requests where organization_id = $1 order by created_at desc limit $2`,
        [orgId, limit],
      );
      return rows;
    },
  };
}
