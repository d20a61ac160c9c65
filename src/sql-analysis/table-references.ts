/**
 * Lists the tables that a read-only query depends on, spelled as the warehouse resolves them. The
 * list is always complete: if the query could read a table that we cannot see, the result is a
 * reason instead of a list.
 */
import { Effect } from "effect";
import { SqlParser } from "./parse-client.ts";
import { syntaxErrorOf } from "./parse-reply.ts";
import {
  asSqlNode,
  child,
  hasAny,
  identifierName,
  isQuery,
  isQuoted,
  isSqlAstNode,
  type MaybeNode,
  type SqlAstNode,
} from "./syntax-tree.ts";

const MAX_SQL_LENGTH = 256_000;
/** The cloud's request for table metadata has this limit and the next one. */
const MAX_REFERENCES = 100;
const MAX_REFERENCE_LENGTH = 500;
const MAX_VISITED_VALUES = 100_000;
/** How deep the syntax tree may be nested. Lists count as levels too. */
const MAX_DEPTH = 150;

const WRITING_STATEMENT = /^(Command|Execute|Insert|Update|Delete|Create|Merge)$/;
const RELATION = /^(Table|Subquery|Select|Union|Intersect|Except|Values|Unnest|Lateral|Join)$/;
const RELATION_KEYS = new Map([
  ["From", ["this"]],
  ["Lateral", ["this"]],
  ["Join", ["this", "expression"]],
]);

export type SqlDependencyResult =
  | { readonly _tag: "Resolved"; readonly references: readonly string[] }
  | { readonly _tag: "SyntaxError" | "Unavailable"; readonly message: string };

/** The names of BigQuery tables in `defaultProject` are returned without the project. */
export const extractSqlDependencies = Effect.fn("sql.dependencies")(function* (
  sql: string,
  dialect: string,
  defaultProject?: string,
) {
  if (sql.length > MAX_SQL_LENGTH) return unavailable("SQL exceeds the validation input budget.");
  const parser = yield* SqlParser;
  return dependenciesOf(yield* parser.parseSql(sql, dialect), { dialect, defaultProject });
});

interface Naming {
  readonly dialect: string;
  readonly defaultProject: string | undefined;
}

/** Thrown when the list of tables could be incomplete. The message says why. */
class Refusal extends Error {}

function dependenciesOf(reply: unknown, naming: Naming): SqlDependencyResult {
  const syntaxError = syntaxErrorOf(reply);
  if (syntaxError !== undefined) return { _tag: "SyntaxError", message: syntaxError };
  if (!Array.isArray(reply)) {
    return unavailable("SQL dependency validation is unavailable: the parser returned no result.");
  }
  if (reply.length !== 1 || !isQuery(asSqlNode(reply[0]))) {
    return unavailable("Dependency validation requires one SELECT statement.");
  }
  try {
    return { _tag: "Resolved", references: referencesOf(reply[0], naming) };
  } catch (thrown) {
    if (thrown instanceof Refusal) return unavailable(thrown.message);
    throw thrown;
  }
}

function referencesOf(statement: SqlAstNode, naming: Naming): string[] {
  const references = new Set<string>();
  let visited = 0;

  function visit(value: unknown, depth: number, inherited: ReadonlySet<string>): void {
    if (++visited > MAX_VISITED_VALUES || depth > MAX_DEPTH) {
      throw new Refusal("SQL dependency validation exceeded its complexity budget.");
    }
    if (Array.isArray(value)) for (const item of value) visit(item, depth + 1, inherited);
    if (!isSqlAstNode(value)) return;
    refuseUnsupported(value);
    const clause = child(value, "with") ?? child(value, "with_");
    const ctes = clause ? visitCtes(clause, depth, inherited) : inherited;
    if (value.class === "Table") addTable(value, ctes);
    for (const [key, argument] of Object.entries(value.args)) {
      if (key !== "with" && key !== "with_") visit(argument, depth + 1, ctes);
    }
  }

  function visitCtes(clause: SqlAstNode, depth: number, inherited: ReadonlySet<string>) {
    const { expressions } = clause.args;
    if (!Array.isArray(expressions)) throw new Refusal("SQL contains an unsupported WITH clause.");
    const definitions = expressions.map(asSqlNode);
    const nameOf = (cte: MaybeNode) => cteNameOf(child(child(cte, "alias")), naming);
    const early = hasAny(clause, "recursive")
      ? definitions.flatMap((cte) => nameOf(cte) ?? [])
      : [];
    const ctes = new Set([...inherited, ...early]);
    for (const cte of definitions) {
      const name = nameOf(cte);
      if (name === undefined) throw new Refusal("SQL contains an unsupported CTE definition.");
      visit(cte?.args.this, depth + 1, ctes);
      ctes.add(name);
    }
    return ctes;
  }

  function addTable(table: SqlAstNode, ctes: ReadonlySet<string>): void {
    const isStatic =
      identifierName(table.args.this)?.includes("*") === false &&
      ["db", "catalog"].every(
        (key) => !hasAny(table, key) || child(table, key)?.class === "Identifier",
      );
    if (!isStatic) {
      throw new Refusal("Dynamic or wildcard table dependencies cannot be validated completely.");
    }
    if (!hasAny(table, "db", "catalog") && ctes.has(cteNameOf(child(table), naming)!)) return;
    const parts = referencePartsOf(table, naming);
    const reference = parts.join(".");
    references.add(reference);
    if (references.size > MAX_REFERENCES || reference.length > MAX_REFERENCE_LENGTH) {
      throw new Refusal("SQL exceeds the 100-table validation budget.");
    }
    const splitsAtDots = naming.dialect === "postgres" || naming.dialect === "snowflake";
    if (splitsAtDots && parts.some((part) => part.includes("."))) {
      throw new Refusal("Quoted identifier components containing dots cannot be resolved safely.");
    }
  }

  visit(statement, 0, new Set());
  return [...references];
}

function refuseUnsupported(node: SqlAstNode): void {
  if (WRITING_STATEMENT.test(node.class)) {
    throw new Refusal("SQL contains an unsupported dependency-producing statement.");
  }
  for (const key of RELATION_KEYS.get(node.class) ?? []) {
    if (node.args[key] != null && !RELATION.test(child(node, key)?.class ?? "")) {
      throw new Refusal("This relation expression is not supported by dependency validation.");
    }
  }
}

function cteNameOf(identifier: MaybeNode, { dialect }: Naming): string | undefined {
  const name = identifierName(identifier);
  if (isQuoted(identifier)) return name;
  return dialect === "snowflake" ? name?.toUpperCase() : name?.toLowerCase();
}

function referencePartsOf(table: SqlAstNode, { dialect, defaultProject }: Naming): string[] {
  const isInDefaultProject =
    dialect === "bigquery" && identifierName(table.args.catalog) === defaultProject;
  return (isInDefaultProject ? ["db", "this"] : ["catalog", "db", "this"]).flatMap((key) => {
    const name = identifierName(table.args[key]);
    if (name === undefined || isQuoted(child(table, key))) return name ?? [];
    if (dialect === "snowflake") return name.toUpperCase();
    return dialect === "postgres" ? name.toLowerCase() : name;
  });
}

const unavailable = (message: string): SqlDependencyResult => ({ _tag: "Unavailable", message });
