/**
 * A node of a report keeps its origin only if neither the node nor anything inside it has changed.
 */
import { isPlainRecord } from "../../base/untyped-values.ts";
import {
  type ContentNode,
  applyOriginToNode,
  indexContentNodesById,
  isTextLeaf,
  sameContentIgnoringIdentity,
} from "../../shared/reports/content-origins.ts";

export function mergeContentOrigins(
  nodes: readonly ContentNode[],
  previousNodes: readonly ContentNode[] = [],
): readonly ContentNode[] {
  const previousById = indexContentNodesById(previousNodes);
  return nodes.map((node) => {
    const previous = node.id ? previousById.get(node.id) : undefined;
    if (isTextLeaf(node) || !previous || !sameContentIgnoringIdentity(node, previous)) {
      return applyOriginToNode(node, "human");
    }
    const kept = { ...node, origin: previous.origin ?? "human" };
    return Array.isArray(node.children)
      ? { ...kept, children: mergeContentOrigins(node.children, previous.children) }
      : kept;
  });
}

export function isContentNodeList(value: unknown): value is readonly ContentNode[] {
  return (
    Array.isArray(value) &&
    value.every(
      (node) =>
        isPlainRecord(node) &&
        (!Array.isArray(node["children"]) || isContentNodeList(node["children"])),
    )
  );
}
