/**
 * Decides whether a statement can change data, and says in an error that it may have done so. The
 * reader of the error, often an agent, would otherwise run the statement a second time.
 */
import { maskSqlLexically } from "../sql/sql-lexical-mask.ts";

const READING = /^[\s(]*(?:select|with|from|values|table|show|desc|describe|explain|list)\b/i;
const WRITING = /\b(?:insert|update|delete|merge)\b/i;

/** `dialect` is the name of the warehouse. `WITH … INSERT` starts like a query, but writes. */
export function onlyReads(sql: string, dialect: string): boolean {
  const masked = maskSqlLexically({
    sql,
    dialect: dialect.toLowerCase(),
    warehouseSyntax: true,
  });
  if (masked._tag !== "Masked" || WRITING.test(masked.value.sql)) return false;
  return masked.value.sql.split(";").every((part) => part.trim() === "" || READING.test(part));
}

export const withPossibleChange = (message: string) =>
  `${message}\nThe statement may have changed data all the same. Check that before you run it again.`;
