/** Finds SQL that can be parsed, but that StarRocks refuses. */
import { Severity } from "../diagnostics.ts";
import { inferExpressionType } from "../scopes/column-types.ts";
import {
  child,
  children,
  columnLabel,
  columnReferenceOf,
  itemAtPosition,
  sameName,
  unaliased,
} from "../syntax-tree.ts";
import { nodesOfClass, rangeOf, type RuleContext } from "./context.ts";

const CLAUSES = { group: "GROUP BY", order: "ORDER BY" };

export function checkStarRocksJsonGrouping(context: RuleContext): void {
  for (const { node: select, scope } of nodesOfClass(context, "Select")) {
    for (const [key, clause] of Object.entries(CLAUSES)) {
      for (const item of children(child(select, key))) {
        const written = (item.class === "Ordered" && child(item)) || item;
        const node = unaliased(itemAtPosition(select, written) ?? written);
        const column = columnReferenceOf(node);
        if (!column || inferExpressionType(node, scope, context.dialect) !== "json") continue;
        // In ORDER BY, an alias takes precedence over a column of the same name. The alias may
        // stand for a value extracted from the column, by which StarRocks can sort.
        const isAlias = scope.selectAliases.some(
          ({ alias, expression }) =>
            sameName(alias, columnLabel(column)) && expression.class !== "Column",
        );
        if (key === "order" && node === written && isAlias) continue;
        context.report(
          Severity.Error,
          rangeOf(context, node, columnLabel(column)),
          `JSON columns cannot be used in ${clause} clauses in StarRocks. Extract scalar values first using JSON operators like json_col -> '$.field'`,
        );
      }
    }
  }
}
