/** The system functions of Microsoft SQL Server. */
import type { FunctionEntry } from "../format.ts";

export const systemFunctions: readonly FunctionEntry[] = [
  {
    name: "@@VERSION",
    signature: "@@VERSION -> nvarchar",
    description: "Returns the version, build and operating system of the server as one text.",
    example: "SELECT @@VERSION",
    snippet: "@@VERSION$0",
    docPath: "t-sql/functions/version-transact-sql-configuration-functions",
  },
  {
    name: "@@SERVERNAME",
    signature: "@@SERVERNAME -> nvarchar",
    description: "Returns the name of the server and its instance.",
    example: "SELECT @@SERVERNAME",
    snippet: "@@SERVERNAME$0",
  },
  {
    name: "@@ROWCOUNT",
    signature: "@@ROWCOUNT -> int",
    description: "Returns the number of rows that the previous statement read or changed.",
    example: "SELECT @@ROWCOUNT",
    snippet: "@@ROWCOUNT$0",
  },
  {
    name: "@@ERROR",
    signature: "@@ERROR -> int",
    description: "Returns the error number of the previous statement, or 0 when it succeeded.",
    example: "SELECT @@ERROR",
    snippet: "@@ERROR$0",
  },
  {
    name: "@@IDENTITY",
    signature: "@@IDENTITY -> numeric",
    description: "Returns the last identity value generated in the session, even by a trigger.",
    example: "SELECT @@IDENTITY",
    snippet: "@@IDENTITY$0",
  },
  {
    name: "SCOPE_IDENTITY",
    signature: "SCOPE_IDENTITY() -> numeric",
    description:
      "Returns the last identity value generated in the current batch, procedure or trigger.",
    example: "SELECT SCOPE_IDENTITY()",
    snippet: "SCOPE_IDENTITY()$0",
  },
  {
    name: "IDENT_CURRENT",
    signature: "IDENT_CURRENT(table_name) -> numeric",
    description: "Returns the last identity value generated for a table, by any session.",
    example: "SELECT IDENT_CURRENT('orders')",
    snippet: "IDENT_CURRENT('$1')$0",
  },
  {
    name: "NEWID",
    signature: "NEWID() -> uniqueidentifier",
    description: "Returns a new random globally unique identifier.",
    example: "SELECT NEWID()",
    snippet: "NEWID()$0",
  },
  {
    name: "NEWSEQUENTIALID",
    signature: "NEWSEQUENTIALID() -> uniqueidentifier",
    description:
      "Returns a GUID greater than those made since the machine started. It is allowed only as a column's default.",
    example: "CREATE TABLE orders (id UNIQUEIDENTIFIER DEFAULT NEWSEQUENTIALID())",
    snippet: "NEWSEQUENTIALID()$0",
  },
  {
    name: "ISNULL",
    signature: "ISNULL(check_expression, replacement_value) -> same as check_expression",
    description:
      "Returns the first argument, or the replacement when that is NULL. The replacement takes the first argument's type and may be cut to its length.",
    example: "SELECT ISNULL(region, 'unknown') FROM orders",
    snippet: "ISNULL($1, $2)$0",
  },
  {
    name: "ISNUMERIC",
    signature: "ISNUMERIC(expression) -> int",
    description:
      "Returns 1 when a value can be converted to some numeric type, money included, otherwise 0. A lone '+', '-' or '$' passes too.",
    example: "SELECT ISNUMERIC('12.5')",
    snippet: "ISNUMERIC($1)$0",
  },
  {
    name: "COALESCE",
    signature: "COALESCE(expression1, expression2, ...) -> same as expressions",
    description: "Returns the first argument that is not NULL.",
    example: "SELECT COALESCE(region, 'unknown') FROM orders",
    snippet: "COALESCE($1, $2)$0",
    docPath: "t-sql/language-elements/coalesce-transact-sql",
  },
  {
    name: "NULLIF",
    signature: "NULLIF(expression1, expression2) -> same as expression1",
    description: "Returns NULL when the two arguments are equal, otherwise the first.",
    example: "SELECT NULLIF(total, 0) FROM orders",
    snippet: "NULLIF($1, $2)$0",
    docPath: "t-sql/language-elements/nullif-transact-sql",
  },
  {
    name: "DB_NAME",
    signature: "DB_NAME([id]) -> nvarchar",
    description: "Returns the name of the database with the given ID, or of the current one.",
    example: "SELECT DB_NAME()",
    snippet: "DB_NAME()$0",
  },
  {
    name: "OBJECT_ID",
    signature: "OBJECT_ID(object_name [, object_type]) -> int",
    description:
      "Returns the ID of a table, view or other object, or NULL when the user can see none of that name.",
    example: "SELECT OBJECT_ID('dbo.orders')",
    snippet: "OBJECT_ID('$1')$0",
  },
  {
    name: "OBJECT_NAME",
    signature: "OBJECT_NAME(object_id [, database_id]) -> nvarchar",
    description: "Returns the name of the object with the given ID.",
    example: "SELECT OBJECT_NAME(object_id) FROM sys.columns",
    snippet: "OBJECT_NAME($1)$0",
  },
  {
    name: "USER_NAME",
    signature: "USER_NAME([id]) -> nvarchar",
    description: "Returns the name of the database user with the given ID, or of the current one.",
    example: "SELECT USER_NAME()",
    snippet: "USER_NAME()$0",
  },
  {
    name: "CURRENT_USER",
    signature: "CURRENT_USER -> nvarchar",
    description: "Returns the name of the database user whose rights apply now.",
    example: "SELECT CURRENT_USER",
    snippet: "CURRENT_USER$0",
  },
  {
    name: "SESSION_USER",
    signature: "SESSION_USER -> nvarchar",
    description:
      "Returns the name of the database user whose rights apply now. After EXECUTE AS that is the impersonated user.",
    example: "SELECT SESSION_USER",
    snippet: "SESSION_USER$0",
  },
  {
    name: "SYSTEM_USER",
    signature: "SYSTEM_USER -> nvarchar",
    description:
      "Returns the name of the login whose rights apply now on the server. After EXECUTE AS that is the impersonated login.",
    example: "SELECT SYSTEM_USER",
    snippet: "SYSTEM_USER$0",
  },
];
