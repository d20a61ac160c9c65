/** The columns that an expression reads itself, without the words that only look like columns. */
import { aggregateCallName, isNamedCall, methodCallOf } from "../calls.ts";
import {
  child,
  children,
  columnReferenceOf,
  isQuery,
  isQuoted,
  type MaybeNode,
  type SqlAstNode,
  walkCarrying,
} from "../syntax-tree.ts";

export interface ScopeColumn {
  readonly expression: SqlAstNode;
  /** The name of the innermost aggregate around it. */
  readonly aggregator: string | undefined;
}

/** These let the alias of a select item be used further right in the same list. */
export const hasLateralAliases = (dialect: string | undefined) =>
  dialect === "snowflake" ||
  dialect === "redshift" ||
  dialect === "databricks" ||
  dialect === "duckdb";

/** What lies in a node for which `isSettled` holds is left out, as are subqueries. */
export function collectColumns(
  expression: MaybeNode,
  aggregateNames: ReadonlySet<string>,
  isSettled?: (node: SqlAstNode) => boolean,
): ScopeColumn[] {
  const columns: ScopeColumn[] = [];
  const first: { parent?: SqlAstNode; aggregator?: string | undefined } = {};
  walkCarrying(expression, first, (node, { parent, aggregator }) => {
    if (isQuery(node) || hasOwnNames(node, parent) || isSettled?.(node)) return undefined;
    if (node.class !== "Column") {
      // A method is no aggregate, whatever it is called.
      const isMethod = parent !== undefined && methodCallOf(parent) === node;
      const name = isMethod ? undefined : aggregateCallName(node, aggregateNames);
      return { parent: node, aggregator: name ?? aggregator };
    }
    if (columnReferenceOf(node) && !isKeyword(node, parent)) {
      columns.push({ expression: node, aggregator });
    }
    return undefined;
  });
  return columns;
}

/**
 * The owner of a method may be a schema, a comprehension brings its own variable, and behind
 * RETURNING stands a type.
 */
function hasOwnNames(node: SqlAstNode, parent: MaybeNode): boolean {
  if (parent && child(parent) === node && methodCallOf(parent)) return true;
  if (child(parent, "returning") === node || child(parent, "return_type") === node) return true;
  return node.class === "Star" || node.class === "Comprehension";
}

const CALL_WITHOUT_PARENTHESES =
  /^(current_(catalog|schema|role|user|path)|(session|system)_user|user|sysdate|localtime(stamp)?)$/i;

const DATE_PART =
  /^((iso)?(year|week)|quarter|month|day(ofweek|ofyear)?|weekday|hour|minute|(milli|micro|nano)?second|epoch|yy(yy)?|qq|mm|wk|dd|dw|hh|mi|ss)s?$/i;

const NORMAL_FORM = /^NFK?[CD]$/i;

/** The parser takes the keywords in a function that it does not know for columns. */
function isKeyword(column: SqlAstNode, parent: MaybeNode): boolean {
  const { name, qualifier } = columnReferenceOf(column)!;
  if (qualifier !== undefined || isQuoted(child(column))) return false;
  const isAmongArguments = isNamedCall(parent) && children(parent).length > 1;
  return (
    (isAmongArguments && DATE_PART.test(name)) ||
    NORMAL_FORM.test(name) ||
    CALL_WITHOUT_PARENTHESES.test(name)
  );
}
