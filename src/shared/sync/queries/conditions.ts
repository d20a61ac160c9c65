/** Conditions that many named queries share. */
import type { ExpressionBuilder, Query } from "@rocicorp/zero";
import type { SyncedSchema } from "../synced-schema.ts";
import { likeContainsPattern, type QueryContext } from "../tenant-query.ts";

type Tables = SyncedSchema["tables"];

/**
 * Matches rows in which one of the columns contains the text, ignoring case. A blank text matches
 * every row.
 */
export function matchesSearch<Table extends keyof Tables>(
  builder: ExpressionBuilder<Table, SyncedSchema>,
  search: string,
  ...columns: readonly (keyof Tables[Table]["columns"] & string)[]
) {
  const pattern = likeContainsPattern(search);
  if (pattern === null) return builder.and();
  // TypeScript cannot infer the column's type while the table is a type parameter.
  return builder.or(
    ...columns.map((column) => builder.cmp(column as never, "ILIKE", pattern as never)),
  );
}

/** For `related("userAccess", …)`: keeps only the rows about the calling user's own access. */
export function ownAccessRows({ userId }: QueryContext) {
  return <Table extends keyof Tables, Row>(access: Query<Table, SyncedSchema, Row>) =>
    access.where("userId" as never, userId as never);
}
