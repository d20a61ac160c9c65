/**
 * Declares a synced table. On the server, tables and columns have the same names in snake case,
 * such as `s3_key` for `s3Key`. A column with another name on the server declares that name with
 * `from`.
 */
import { type ColumnBuilder, type SchemaValue, table } from "@rocicorp/zero";

/** Any table of the schema, for code that treats them all alike. */
export interface Table {
  readonly name: string;
  readonly serverName?: string;
  readonly primaryKey: readonly string[];
  readonly columns: Readonly<
    Record<string, { readonly type: string; readonly serverName?: string }>
  >;
}

export function syncedTable<
  const Name extends string,
  const Columns extends Record<string, ColumnBuilder<SchemaValue>>,
>(name: Name, columns: Columns) {
  const serverName = snakeCase(name);
  const builder = serverName === name ? table(name) : table(name).from(serverName);
  return builder.columns(
    Object.fromEntries(
      Object.entries(columns).map(([key, column]) => [key, withServerName(key, column)]),
    ) as Columns,
  );
}

function withServerName(name: string, column: ColumnBuilder<SchemaValue>) {
  const serverName = snakeCase(name);
  return column.schema.serverName !== undefined || serverName === name
    ? column
    : column.from(serverName);
}

const snakeCase = (name: string) =>
  name.replace(/[A-Z]/g, (capital) => `_${capital.toLowerCase()}`);
