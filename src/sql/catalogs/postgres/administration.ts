/** The administration functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Read-only data table of PostgreSQL entries for reading a setting and measuring storage, with no
 * logic of its own. Snippets quote $1 where a setting or relation is named by a string literal,
 * but PG_DATABASE_SIZE leaves it bare so that an expression such as CURRENT_DATABASE() fits. The
 * relation sizes build on each other: PG_TOTAL_RELATION_SIZE equals PG_TABLE_SIZE plus
 * PG_INDEXES_SIZE, and PG_RELATION_SIZE covers just the main data. The PG_SIZE_PRETTY example
 * needs its bigint cast, because the function accepts both bigint and numeric and a plain integer
 * literal is ambiguous between them; it gives 1024 kB.
 */
export const administrationFunctions: readonly FunctionEntry[] = [
  {
    name: "CURRENT_SETTING",
    signature: "CURRENT_SETTING(name[, missing_ok]) -> text",
    description: "Returns the current value of a server parameter.",
    example: "SELECT CURRENT_SETTING('TimeZone')",
    snippet: "CURRENT_SETTING('$1')$0",
  },
  {
    name: "PG_RELATION_SIZE",
    signature: "PG_RELATION_SIZE(table) -> bigint",
    description: "Returns the bytes on disk of the main data of a table or index.",
    example: "SELECT PG_RELATION_SIZE('pg_class')",
    snippet: "PG_RELATION_SIZE('$1')$0",
  },
  {
    name: "PG_TABLE_SIZE",
    signature: "PG_TABLE_SIZE(table) -> bigint",
    description: "Returns the bytes on disk of a table without its indexes.",
    example: "SELECT PG_TABLE_SIZE('pg_class')",
    snippet: "PG_TABLE_SIZE('$1')$0",
  },
  {
    name: "PG_INDEXES_SIZE",
    signature: "PG_INDEXES_SIZE(table) -> bigint",
    description: "Returns the bytes on disk of all indexes of a table.",
    example: "SELECT PG_INDEXES_SIZE('pg_class')",
    snippet: "PG_INDEXES_SIZE('$1')$0",
  },
  {
    name: "PG_TOTAL_RELATION_SIZE",
    signature: "PG_TOTAL_RELATION_SIZE(table) -> bigint",
    description: "Returns the bytes on disk of a table with its indexes and out-of-line values.",
    example: "SELECT PG_TOTAL_RELATION_SIZE('pg_class')",
    snippet: "PG_TOTAL_RELATION_SIZE('$1')$0",
  },
  {
    name: "PG_DATABASE_SIZE",
    signature: "PG_DATABASE_SIZE(database) -> bigint",
    description: "Returns the bytes that a database takes on disk.",
    example: "SELECT PG_DATABASE_SIZE(CURRENT_DATABASE())",
    snippet: "PG_DATABASE_SIZE($1)$0",
  },
  {
    name: "PG_COLUMN_SIZE",
    signature: "PG_COLUMN_SIZE(value) -> integer",
    description: "Returns the bytes that a value takes in storage.",
    example: "SELECT PG_COLUMN_SIZE(42)",
    snippet: "PG_COLUMN_SIZE($1)$0",
  },
  {
    name: "PG_SIZE_PRETTY",
    signature: "PG_SIZE_PRETTY(bytes) -> text",
    description: "Writes a number of bytes with a fitting unit, such as kB or GB.",
    example: "SELECT PG_SIZE_PRETTY(1048576::bigint)",
    snippet: "PG_SIZE_PRETTY($1)$0",
  },
];
