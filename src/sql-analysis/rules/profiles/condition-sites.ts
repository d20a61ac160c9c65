/** Finds the conditions of a SELECT that filter its rows, or decide what its aggregates count. */
import {
  aggregateCallName,
  functionNameOf,
  isDistinctCall,
  isNamedCall,
  metaNameOf,
  methodCallOf,
} from "../../calls.ts";
import { onlyOne } from "../../only-one.ts";
import {
  child,
  children,
  isQuery,
  type MaybeNode,
  type SqlAstNode,
  stripParens,
  walkSqlAst,
} from "../../syntax-tree.ts";

export type ConditionSite = FilterSite | AggregateSite;

export interface FilterSite {
  readonly kind: "filter";
  readonly clause: "WHERE" | "JOIN ON" | "HAVING" | "QUALIFY";
  readonly condition: SqlAstNode;
}

export interface AggregateSite {
  readonly kind: "aggregate";
  /**
   * The syntax that holds the condition: a FILTER clause, a COUNTIF call, or an IF or CASE in the
   * argument.
   */
  readonly via: "filter" | "countif" | "if" | "case";
  readonly aggregateName: string;
  readonly distinct: boolean;
  /** False if the condition is in an IF or CASE that is only a part of the aggregate's argument. */
  readonly direct: boolean;
  readonly condition: SqlAstNode;
  /** Whether the aggregate counts exactly the rows for which the condition is true. */
  readonly countsMatchesOnly: boolean;
}

/**
 * Filter conditions are returned whole, not split at AND. HAVING and QUALIFY can give sites of
 * both kinds: `HAVING COUNT(CASE WHEN a = 1 THEN 1 END) > 5` is a filter, and its CASE is an
 * aggregate site.
 */
export function collectConditionSites(
  select: SqlAstNode,
  aggregateNames: ReadonlySet<string>,
): ConditionSite[] {
  // A clause that is absent gives an empty list, so the spreads below need no checks.
  const filter = (clause: FilterSite["clause"], condition: MaybeNode): FilterSite[] =>
    condition ? [{ kind: "filter", clause, condition }] : [];
  return [
    ...filter("WHERE", child(child(select, "where"))),
    ...children(select, "joins").flatMap((join) => filter("JOIN ON", child(join, "on"))),
    ...filter("HAVING", child(child(select, "having"))),
    ...filter("QUALIFY", child(child(select, "qualify"))),
    ...Object.keys(select.args)
      .filter((key) => key !== "with" && key !== "from" && key !== "joins")
      .flatMap((key) => children(select, key))
      .flatMap((expression) => aggregateSitesIn(expression, aggregateNames)),
  ];
}

/**
 * Each branch that handles a node returns false and searches the inner parts itself where needed.
 * Letting the walk descend as well would collect the same sites twice.
 */
function aggregateSitesIn(expression: MaybeNode, names: ReadonlySet<string>): AggregateSite[] {
  const sites: AggregateSite[] = [];
  const whole = { kind: "aggregate", direct: true } as const;
  walkSqlAst(expression, (node) => {
    // A nested query has its own SELECT, so its aggregates do not belong to this one.
    if (isQuery(node)) return false;
    const method = methodCallOf(node);
    const name = aggregateCallName(node, names);
    // This test comes before the others, so a method is not taken for an aggregate, whatever its
    // name. Only its arguments are searched.
    if (method) {
      sites.push(...children(method).flatMap((argument) => aggregateSitesIn(argument, names)));
    } else if (node.class === "Filter") {
      // The FILTER clause holds a WHERE node, and the condition is one level below that.
      const [call, condition] = [child(node), child(child(node, "expression"))];
      if (!call || !condition) return false;
      const aggregateName = aggregateNameOf(call);
      const distinct = isDistinctCall(call);
      // `SUM(a) FILTER (WHERE b)` adds up values, so its result is not the number of rows that
      // match.
      const countsMatchesOnly = aggregateName === "COUNT";
      sites.push({
        ...whole,
        via: "filter",
        aggregateName,
        distinct,
        condition,
        countsMatchesOnly,
      });
      // The call can hold conditions of its own: `COUNT(CASE WHEN a THEN 1 END) FILTER (WHERE b)`
      // gives one site for `b` and one for `a`.
      sites.push(...aggregateSitesIn(call, names));
    } else if (node.class === "CountIf" || name === "COUNTIF" || name === "COUNT_IF") {
      // A call without exactly one argument has no clear condition and gives no site.
      const condition = onlyArgumentOf(node);
      if (!condition) return false;
      const aggregateName = aggregateNameOf(node);
      const counting = { distinct: false, countsMatchesOnly: true };
      sites.push({ ...whole, ...counting, via: "countif", aggregateName, condition });
    } else if (name !== undefined) {
      sites.push(...branchSitesOf(node, name));
    } else return true;
    return false;
  });
  return sites;
}

/** The conditions of IF and CASE inside an aggregate. */
function branchSitesOf(call: SqlAstNode, aggregateName: string): AggregateSite[] {
  const argument = onlyArgumentOf(call);
  // The argument without DISTINCT and parentheses. It is compared by identity below, so `SUM(CASE
  // … END)` is direct and `SUM(1 + CASE … END)` is not.
  const whole = stripParens(
    argument?.class === "Distinct" ? onlyOne(children(argument)) : argument,
  );
  const distinct = isDistinctCall(call);
  const sites: AggregateSite[] = [];
  const add = (via: "if" | "case", node: SqlAstNode, condition: MaybeNode, isElseNull: boolean) => {
    if (condition === undefined) return;
    const direct = node === whole;
    // COUNT skips NULL, so `COUNT(CASE WHEN a THEN 1 END)` counts the rows where `a` is true. With
    // `ELSE 0` the other rows would be counted too.
    const countsMatchesOnly = aggregateName === "COUNT" && direct && isElseNull;
    sites.push({
      kind: "aggregate",
      via,
      aggregateName,
      distinct,
      direct,
      condition,
      countsMatchesOnly,
    });
  };
  const search = (root: MaybeNode): void =>
    walkSqlAst(root, (node) => {
      if (node.class === "If") add("if", node, child(node), isNull(child(node, "false")));
      // The walk goes on below an IF, so nested ones are found. A CASE is taken apart by hand
      // instead, which keeps its WHEN nodes from being visited on their own.
      if (node.class !== "Case") return !isQuery(node);
      const whens = children(node, "ifs");
      // With two or more WHENs, a row can be counted through any of them, so no single condition
      // decides the count.
      const isElseNull = whens.length === 1 && isNull(child(node, "default"));
      // In `CASE x WHEN 1 …`, the WHEN has a value, not a condition.
      if (!child(node)) for (const when of whens) add("case", node, child(when), isElseNull);
      // Only the results and the ELSE are searched for further conditions, not the WHEN conditions
      // themselves.
      for (const when of whens) search(child(when, "true"));
      search(child(node, "default"));
      return false;
    });
  search(call);
  return sites;
}

const isNull = (branch: MaybeNode) => branch === undefined || branch.class === "Null";

const onlyArgumentOf = (call: SqlAstNode) =>
  isNamedCall(call) ? onlyOne(children(call)) : child(call);

/**
 * Prefers the name recorded with the node, then the called function's name, then the node class.
 * The result is in upper case, as the comparison with "COUNT" requires.
 */
function aggregateNameOf(call: SqlAstNode): string {
  const ofClass = call.class === "CountIf" ? "COUNTIF" : call.class;
  const called = isNamedCall(call) ? functionNameOf(call) : undefined;
  return (metaNameOf(call) ?? called ?? ofClass).toUpperCase();
}
