/** Conditions that many named queries share. */
import type { ExpressionBuilder, Query } from "@rocicorp/zero";
import type { SyncedSchema } from "../synced-schema.ts";
import { likeContainsPattern, type QueryContext } from "../tenant-query.ts";

type Tables = SyncedSchema["tables"];

/** One of the columns contains the text, in any letter case. A blank text lets every row pass. */
export function matchesSearch<Table extends keyof Tables>(
  builder: ExpressionBuilder<Table, SyncedSchema>,
  search: string,
  ...columns: readonly (keyof Tables[Table]["columns"] & string)[]
) {
  const pattern = likeContainsPattern(search);
  if (pattern === null) return builder.and();
  // The library cannot tell a column's type while the table is open.
  return builder.or(
    ...columns.map((column) => builder.cmp(column as never, "ILIKE", pattern as never)),
  );
}

/** For `related("userAccess", …)`: only the rows that say what the caller may do. */
export function ownAccessRows({ userId }: QueryContext) {
  return <Table extends keyof Tables, Row>(access: Query<Table, SyncedSchema, Row>) =>
    access.where("userId" as never, userId as never);
}
