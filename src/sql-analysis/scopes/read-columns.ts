/**
 * Finds the columns that an expression reads outside of subqueries. Leaves out words that the
 * parser only takes for columns, such as `month` in a date function.
 */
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
  /** The name of the innermost aggregate function around the column. */
  readonly aggregator: string | undefined;
}

/** Whether the dialect lets a select item use the aliases of the items before it. */
export const hasLateralAliases = (dialect: string | undefined) =>
  dialect === "snowflake" ||
  dialect === "redshift" ||
  dialect === "databricks" ||
  dialect === "duckdb";

/** Skips subqueries, and all nodes for which `isSkipped` returns true. */
export function collectColumns(
  expression: MaybeNode,
  aggregateNames: ReadonlySet<string>,
  isSkipped?: (node: SqlAstNode) => boolean,
): ScopeColumn[] {
  const columns: ScopeColumn[] = [];
  const first: { parent?: SqlAstNode; aggregator?: string | undefined } = {};
  walkCarrying(expression, first, (node, { parent, aggregator }) => {
    if (isQuery(node) || holdsNoColumns(node, parent) || isSkipped?.(node)) return undefined;
    if (node.class !== "Column") {
      // A method call does not aggregate, even if it has the name of an aggregate function.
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
 * Whether names in this node are not columns of a table: the name before a method may be a schema,
 * a list comprehension has its own variable, and RETURNING is followed by a type.
 */
function holdsNoColumns(node: SqlAstNode, parent: MaybeNode): boolean {
  if (parent && child(parent) === node && methodCallOf(parent)) return true;
  if (child(parent, "returning") === node || child(parent, "return_type") === node) return true;
  return node.class === "Star" || node.class === "Comprehension";
}

const CALL_WITHOUT_PARENTHESES =
  /^(current_(catalog|schema|role|user|path)|(session|system)_user|user|sysdate|localtime(stamp)?)$/i;

const DATE_PART =
  /^((iso)?(year|week)|quarter|month|day(ofweek|ofyear)?|weekday|hour|minute|(milli|micro|nano)?second|epoch|yy(yy)?|qq|mm|wk|dd|dw|hh|mi|ss)s?$/i;

/** The second argument of NORMALIZE. */
const NORMAL_FORM = /^NFK?[CD]$/i;

/** Whether the parser took a keyword for a column, as it does in calls to unknown functions. */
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
