/** Matches the joins of a SELECT with documented joins that cannot multiply rows. */
import type { ExplorationJoinPath } from "../../agent-rpc/records/exploration-model.ts";
import { onlyOne } from "../only-one.ts";
import { child, children, sameName, type SqlAstNode } from "../syntax-tree.ts";
import {
  catalogDimensionFieldId,
  type LineageTable,
  plainColumnOf,
  resolveColumnDimension,
  type ResolvedDimension,
} from "./lineage-tables.ts";
import { allOrNone } from "./projections.ts";

export type JoinPath = typeof ExplorationJoinPath.Encoded;

/**
 * `tables` has the table of FROM first, then one for each join. Undefined if a join is not
 * documented, or could multiply rows.
 */
export function deriveJoinPaths(
  select: SqlAstNode,
  tables: readonly LineageTable[],
): JoinPath[] | undefined {
  return allOrNone(children(select, "joins"), (join, index) => {
    const sides = equalityOf(join).map((side) => resolveColumnDimension(side, tables));
    const right = onlyOne(sides.filter((side) => side?.table === tables[index + 1]));
    const left = sides.find((side) => side !== right);
    return left && right && joinPathOf(left, right);
  });
}

/** The two sides of `ON a = b`. Empty for any other condition. */
export function equalityOf(join: SqlAstNode): SqlAstNode[] {
  const on = child(join, "on");
  return on?.class === "EQ" ? [...children(on, "this"), ...children(on, "expression")] : [];
}

function joinPathOf(left: ResolvedDimension, right: ResolvedDimension): JoinPath | undefined {
  const forward = findDocumentedJoin(left, right);
  const join = forward ?? findDocumentedJoin(right, left);
  const towardsOne = forward ? "many_to_one" : "one_to_many";
  if (join?.relationship !== "one_to_one" && join?.relationship !== towardsOne) return undefined;
  const [from, to] = [left.table.snapshot.dataset, right.table.snapshot.dataset];
  return {
    id: join.id ?? `join:${from.id}:${to.id}:${left.dimension.name}:${right.dimension.name}`,
    label: join.description || `${from.name} to ${to.name}`,
    fromFieldId: catalogDimensionFieldId(left),
    toFieldId: catalogDimensionFieldId(right),
    cardinality: join.relationship === "one_to_one" ? "OneToOne" : "ManyToOne",
    fanoutSafe: true,
  };
}

function findDocumentedJoin(from: ResolvedDimension, to: ResolvedDimension) {
  return onlyOne(
    Object.values(from.table.snapshot.dataset.joins ?? {}).filter(
      (join) =>
        join.conditionType === "field" &&
        join.foreignDatasetId === to.table.snapshot.dataset.id &&
        sameName(join.localField, plainColumnOf(from.dimension)) &&
        sameName(join.foreignField, plainColumnOf(to.dimension)),
    ),
  );
}
