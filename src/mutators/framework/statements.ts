/**
 * SQL inside the server's transaction. That is one connection, so statements run one after the
 * other. JSON goes in as a text, `$1::text::jsonb`: the drivers disagree about `$1::jsonb`.
 */
import type { ServerTx } from "../../shared/mutator-environment.ts";

/** `Row` is the caller's word for what the statement selects. */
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

/** The first row of a statement whose `$1` is a UUID. An id that is none finds nothing. */
export async function findById<Row>(
  tx: ServerTx,
  text: string,
  params: readonly [id: string, ...others: unknown[]],
): Promise<Row | undefined> {
  return isUuid(params[0]) ? (await query<Row>(tx, text, params))[0] : undefined;
}

/**
 * The rows of a statement that takes the organisation as `$1` and a list of UUIDs as `$2`. Ids out
 * of specs and content need not be UUIDs; such an id matches nothing, but would fail the statement.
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
 * Every spelling that PostgreSQL takes for a UUID. Were a guard to know only the usual one, an id
 * without its dashes would pass it and still find its row in the write that follows.
 */
export function isUuid(id: string): boolean {
  return /^([0-9a-f]{4}-?){7}[0-9a-f]{4}$/i.test(id.replace(/^\{(.*)\}$/, "$1"));
}

/**
 * Runs a step whose failure must not cost the mutation: PostgreSQL would refuse every later
 * statement. The step must not run statements side by side, or one goes on after the rollback.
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
