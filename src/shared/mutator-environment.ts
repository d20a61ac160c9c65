/**
 * What a running mutator is given: its transaction and the acting user. Guards take both from here,
 * so the same guard serves every mutator.
 */
import type { ServerTransaction } from "@rocicorp/zero";
import { Context, Effect, Schema } from "effect";
import type { SyncedSchema } from "./sync/synced-schema.ts";
import type { QueryContext } from "./sync/tenant-query.ts";

/** A mutator writes through `mutate`. Only on the server can it also read, with SQL. */
export type MutatorTx =
  | ServerTx
  | { readonly location: "client"; readonly mutate: ServerTx["mutate"] };
export type ServerTx = Pick<
  ServerTransaction<SyncedSchema, unknown>,
  "location" | "mutate" | "dbTransaction"
>;

/** The context of named queries, plus fields that only the sync server fills in. */
export interface MutatorContext extends QueryContext {
  readonly projectHomeCustomizationEnabled?: boolean;
  readonly runtimeEligibility?: {
    readonly agentCreate: Readonly<Record<string, RuntimeEligibilityDecision>>;
  };
  /** How the results of automation runs are reviewed: `agentCreate` maps agent ids to modes. */
  readonly automationCompletionReview?: { readonly agentCreate: Readonly<Record<string, string>> };
}

export interface RuntimeEligibilityDecision {
  readonly status: string;
  readonly reason?: string | null;
  readonly effectiveRuntime?: string | null;
}

export class ZeroMutatorEnvironment extends Context.Tag("zero-mutators/ZeroMutatorEnvironment")<
  ZeroMutatorEnvironment,
  { readonly tx: MutatorTx; readonly ctx: MutatorContext }
>() {}

export class ZeroMutatorExecutionError extends Schema.TaggedError<ZeroMutatorExecutionError>()(
  "ZeroMutatorExecutionError",
  { message: Schema.String, cause: Schema.optional(Schema.Defect) },
) {}

/** Returns the transaction if the mutator runs on the sync server. Fails in a client. */
export function requireServerTransaction(): Effect.Effect<
  ServerTx,
  ZeroMutatorExecutionError,
  ZeroMutatorEnvironment
> {
  return Effect.flatMap(ZeroMutatorEnvironment, ({ tx }) =>
    tx.location === "server"
      ? Effect.succeed(tx)
      : Effect.fail(
          new ZeroMutatorExecutionError({
            message: "Server mutator override requires a server transaction",
          }),
        ),
  );
}

/** The details of the error that a caller gets if the user is not allowed to make the change. */
export function authorizationDeniedDetails<Name extends string>(name: Name) {
  return { name, reason: "authorization-denied" } as const;
}
