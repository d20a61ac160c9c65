/**
 * Runs SQL inside the server's transaction, which has a single connection, so statements run one
 * after the other. Pass JSON as text, with `$1::text::jsonb`: the drivers differ in how they handle
 * `$1::jsonb`.
 */
import type { ServerTx } from "../../shared/mutator-environment.ts";

/** `Row` is not checked: the caller declares what the statement selects. */
export async function query<Row>(
  tx: ServerTx,
  text: string,
  params: readonly unknown[],
): Promise<Row[]> {
  return [...(await tx.dbTransaction.query(text, [...params]))] as Row[];
}

export async function hasRow(
  tx: ServerTx,
  text: string,
  params: readonly unknown[],
): Promise<boolean> {
  return (await query(tx, text, params)).length > 0;
}

/** Returns the first row of a statement whose `$1` is a UUID, or undefined if the id is no UUID. */
export async function findById<Row>(
  tx: ServerTx,
  text: string,
  params: readonly [id: string, ...others: unknown[]],
): Promise<Row | undefined> {
  return isUuid(params[0]) ? (await query<Row>(tx, text, params))[0] : undefined;
}

/**
 * Returns the rows of a statement that takes the organisation as `$1` and a list of UUIDs as `$2`.
 * Leaves out ids that are no UUIDs, which some specs and contents have: they would make the
 * statement fail.
 */
export async function queryByIds<Row>(
  tx: ServerTx,
  text: string,
  orgId: string,
  ids: Iterable<string>,
): Promise<Row[]> {
  const uuids = [...new Set(ids)].filter(isUuid);
  return uuids.length === 0 ? [] : query<Row>(tx, text, [orgId, uuids]);
}

/**
 * Accepts every notation of a UUID that PostgreSQL accepts. If guards knew only the usual one, an
 * id without dashes would pass them unchecked, and the write that follows would still find its row.
 */
export function isUuid(id: string): boolean {
  return /^([0-9a-f]{4}-?){7}[0-9a-f]{4}$/i.test(id.replace(/^\{(.*)\}$/, "$1"));
}

/**
 * Runs a step whose failure must not make the whole mutation fail. Without a savepoint, PostgreSQL
 * would refuse every statement after the failure. The step must not run statements concurrently,
 * because one of them could still run after the rollback.
 */
export async function inSavepoint<A>(tx: ServerTx, step: () => Promise<A>): Promise<A> {
  await query(tx, "savepoint step", []);
  try {
    return await step();
  } catch (error) {
    await query(tx, "rollback to savepoint step", []);
    throw error;
  } finally {
    await query(tx, "release savepoint step", []);
  }
}
