/** Reports reserved words that are used as names without quotes. */
import { cachedSqlDialectReference } from "../../sql/catalogs/dialect-reference.ts";
import { isReservedKeyword } from "../../sql/catalogs/dialect-words.ts";
import { isSupportedSqlDialect } from "../../sql/dialect-keys.ts";
import { getSqlIdentifierEscaper } from "../../sql/sql-lexical-mask.ts";
import { Severity } from "../diagnostics.ts";
import type { ScopeTable } from "../scopes/scope.ts";
import { child, identifierName, isQuoted, type MaybeNode } from "../syntax-tree.ts";
import { rangeOf, type RuleContext } from "./context.ts";

/** Our catalog marks these words as reserved, but BigQuery accepts them as aliases. */
const BIGQUERY_ALLOWED_ALIAS =
  /^(DELETE|INSERT|UPDATE|TABLE|SCHEMA|DATABASE|VIEW|INDEX|FUNCTION|PROCEDURE|DECLARE|BEGIN|COMMIT|ROLLBACK|GRANT|REVOKE)$/i;

/**
 * Makes two passes: first over the names in FROM, with a warning in whatever dialect, then over
 * the select aliases, with an error and for BigQuery only.
 */
export function checkReservedKeywordIdentifiers(context: RuleContext): void {
  const { dialect, scopes } = context;
  const label = cachedSqlDialectReference(dialect)?.dialectLabel;
  // Without a supported dialect, names are quoted in double quotes, as in standard SQL.
  const quote =
    dialect !== undefined && isSupportedSqlDialect(dialect)
      ? getSqlIdentifierEscaper(dialect)
      : (name: string) => `"${name}"`;
  // Gives undefined for a quoted name, a missing name and a harmless word alike, so callers need
  // only one test.
  const reservedWordOf = (identifier: MaybeNode) => {
    const name = isQuoted(identifier) ? undefined : identifierName(identifier);
    return name !== undefined && isReservedKeyword(name, dialect) ? name : undefined;
  };

  for (const identifier of scopes.flatMap(({ relations }) => relations.flatMap(namesOf))) {
    const name = reservedWordOf(identifier);
    if (name === undefined) continue;
    context.report(
      Severity.Warning,
      rangeOf(context, identifier, name),
      `'${name}' is a reserved keyword in ${label}. Quote it as ${quote(name)}`,
    );
  }
  if (dialect !== "bigquery") return;
  for (const { aliasIdentifier } of scopes.flatMap(({ selectAliases }) => selectAliases)) {
    const alias = reservedWordOf(aliasIdentifier);
    // The pattern ignores case, so `AS Table` passes. A reserved alias that is not in it, such as
    // Groups, would get the suggestion groups_count.
    if (alias === undefined || BIGQUERY_ALLOWED_ALIAS.test(alias)) continue;
    context.report(
      Severity.Error,
      rangeOf(context, aliasIdentifier, alias),
      `'${alias}' is a reserved keyword in ${label} and cannot be used as an unquoted alias. Quote it as ${quote(alias)} or rename it (e.g. ${alias.toLowerCase()}_count).`,
    );
  }
}

/**
 * The names to check. System views are left out: they need no quotes, and quotes would make the
 * case of their names matter.
 */
function namesOf({ node, isNamed, dataset }: ScopeTable): MaybeNode[] {
  // A relation without a table name of its own, such as a subquery, can only offend by its alias.
  // For a named table, the schema and the table name are checked instead.
  if (!isNamed) return [child(child(node, "alias"))];
  // A table that is not matched to a dataset has no database id to compare, so its names are
  // checked.
  return dataset?.entry.databaseId === "system" ? [] : [child(node, "db"), child(node)];
}
