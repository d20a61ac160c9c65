/** Reports window functions in places where SQL does not allow them. */
import { likelyCallName } from "../calls.ts";
import { Severity } from "../diagnostics.ts";
import { joinsOf } from "../scopes/scope.ts";
import {
  child,
  childNodesOf,
  children,
  findOwnNodes,
  isQuery,
  type MaybeNode,
  type SqlAstNode,
} from "../syntax-tree.ts";
import { nodesOfClass, rangeOf, type RuleContext } from "./context.ts";

export function checkWindowPlacement(context: RuleContext): void {
  const report = (windows: readonly SqlAstNode[], message: (name: string) => string) => {
    for (const window of windows) {
      const call = child(window);
      const name = call ? likelyCallName(call) : "window function";
      context.report(Severity.Error, rangeOf(context, window, name, "OVER"), message(name));
    }
  };
  for (const { node: select } of nodesOfClass(context, "Select")) {
    report(
      collectWindowNodes(child(select, "where")),
      (name) =>
        `Window function '${name}' cannot be used in a WHERE clause. Use a subquery or CTE: SELECT * FROM (SELECT ${name}() OVER (...) AS r ...) WHERE r ...`,
    );
    report(
      children(select).flatMap(windowsAroundWindows),
      (name) =>
        `Window functions cannot be nested. '${name}' has a window function in its PARTITION BY or ORDER BY clause.`,
    );
  }
  report(
    context.scopes.flatMap(joinsOf).flatMap(({ join }) => collectWindowNodes(join.on)),
    (name) =>
      `Analytic function '${name}' not allowed in JOIN ON clause. Compute the window function in a subquery or CTE first, then use the result in the JOIN condition.`,
  );
}

/** Does not search subqueries, which may use window functions of their own. */
function collectWindowNodes(expression: MaybeNode): SqlAstNode[] {
  return isQuery(expression) ? [] : findOwnNodes(expression, (node) => node.class === "Window");
}

function windowsAroundWindows(expression: SqlAstNode): SqlAstNode[] {
  return collectWindowNodes(expression).flatMap((window) => {
    const inner = childNodesOf(window).flatMap(collectWindowNodes);
    return inner.length === 0 ? [] : [window, ...inner.flatMap(windowsAroundWindows)];
  });
}
