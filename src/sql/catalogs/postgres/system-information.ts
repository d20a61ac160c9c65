/** The system information functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Gathers the PostgreSQL functions that report on the session, on data types and on objects in the
 * system catalogs. CURRENT_USER and SESSION_USER are keywords that take no parentheses, so their
 * snippets have none, unlike CURRENT_DATABASE() or VERSION(). The two can differ: SET ROLE changes
 * the first and not the second. CURRENT_SCHEMA gives NULL when no schema of the search path
 * exists. The examples name built-in objects such as pg_class and pg_tables, so they need no
 * tables of the user's own.
 */
export const systemInformationFunctions: readonly FunctionEntry[] = [
  {
    name: "CURRENT_DATABASE",
    signature: "CURRENT_DATABASE() -> name",
    description: "Returns the name of the database that the session is connected to.",
    example: "SELECT CURRENT_DATABASE()",
    snippet: "CURRENT_DATABASE()$0",
  },
  {
    name: "CURRENT_SCHEMA",
    signature: "CURRENT_SCHEMA() -> name",
    description:
      "Returns the first existing schema of the search path, in which new objects are created.",
    example: "SELECT CURRENT_SCHEMA()",
    snippet: "CURRENT_SCHEMA()$0",
  },
  {
    name: "CURRENT_USER",
    signature: "CURRENT_USER -> name",
    description: "Returns the role whose rights apply now.",
    example: "SELECT CURRENT_USER",
    snippet: "CURRENT_USER$0",
  },
  {
    name: "SESSION_USER",
    signature: "SESSION_USER -> name",
    description: "Returns the user who opened the session.",
    example: "SELECT SESSION_USER",
    snippet: "SESSION_USER$0",
  },
  {
    name: "VERSION",
    signature: "VERSION() -> text",
    description: "Returns a text that names the server's version and build.",
    example: "SELECT VERSION()",
    snippet: "VERSION()$0",
  },
  {
    name: "PG_BACKEND_PID",
    signature: "PG_BACKEND_PID() -> integer",
    description: "Returns the ID of the server process of this session.",
    example: "SELECT PG_BACKEND_PID()",
    snippet: "PG_BACKEND_PID()$0",
  },
  {
    name: "PG_TYPEOF",
    signature: "PG_TYPEOF(value) -> regtype",
    description: "Returns the data type of a value.",
    example: "SELECT PG_TYPEOF(1.5)",
    snippet: "PG_TYPEOF($1)$0",
  },
  {
    name: "PG_INPUT_IS_VALID",
    signature: "PG_INPUT_IS_VALID(string, type) -> boolean",
    description: "Tells whether a text could be converted to the named type.",
    example: "SELECT PG_INPUT_IS_VALID('42', 'integer')",
    snippet: "PG_INPUT_IS_VALID($1, '$2')$0",
  },
  {
    name: "FORMAT_TYPE",
    signature: "FORMAT_TYPE(type_oid, modifier) -> text",
    description: "Returns the SQL name of a type, given its OID and its modifier or NULL.",
    example: "SELECT FORMAT_TYPE(23, NULL)",
    snippet: "FORMAT_TYPE($1, $2)$0",
  },
  {
    name: "TO_REGCLASS",
    signature: "TO_REGCLASS(name) -> regclass",
    description: "Looks up a table, view or index by name, giving NULL when there is none.",
    example: "SELECT TO_REGCLASS('pg_class')",
    snippet: "TO_REGCLASS('$1')$0",
  },
  {
    name: "PG_GET_VIEWDEF",
    signature: "PG_GET_VIEWDEF(view) -> text",
    description: "Returns the query that defines a view.",
    example: "SELECT PG_GET_VIEWDEF('pg_tables'::regclass)",
    snippet: "PG_GET_VIEWDEF('$1')$0",
  },
  {
    name: "OBJ_DESCRIPTION",
    signature: "OBJ_DESCRIPTION(oid, catalog) -> text",
    description:
      "Returns the comment on an object, given its OID and the system catalog that lists it.",
    example: "SELECT OBJ_DESCRIPTION('pg_class'::regclass, 'pg_class')",
    snippet: "OBJ_DESCRIPTION($1, '$2')$0",
  },
  {
    name: "COL_DESCRIPTION",
    signature: "COL_DESCRIPTION(table_oid, column_number) -> text",
    description: "Returns the comment on a column of a table.",
    example: "SELECT COL_DESCRIPTION('pg_class'::regclass, 1)",
    snippet: "COL_DESCRIPTION($1, $2)$0",
  },
  {
    name: "HAS_TABLE_PRIVILEGE",
    signature: "HAS_TABLE_PRIVILEGE([user,] table, privilege) -> boolean",
    description: "Tells whether the current or the given user has a right on a table.",
    example: "SELECT HAS_TABLE_PRIVILEGE('pg_class', 'SELECT')",
    snippet: "HAS_TABLE_PRIVILEGE('$1', '$2')$0",
  },
];
