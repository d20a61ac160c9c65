/**
 * Records who wrote each node of a report's content: the node's origin. Nodes that an edit does not
 * change keep their origin, so the contents before and after the edit are compared node by node.
 */

export interface ContentNode {
  readonly id?: string;
  /** Who wrote the node, for example "human". */
  readonly origin?: string;
  readonly type?: string;
  readonly children?: readonly ContentNode[];
  readonly [key: string]: unknown;
}

export function applyOriginToNodes(
  nodes: readonly ContentNode[],
  origin: string,
): readonly ContentNode[] {
  return nodes.map((node) => applyOriginToNode(node, origin));
}

/** Returns a copy in which all nodes have this origin. Text leaves never have one. */
export function applyOriginToNode(node: ContentNode, origin: string): ContentNode {
  if (isTextLeaf(node)) {
    return node;
  }
  return Array.isArray(node.children)
    ? { ...node, origin, children: applyOriginToNodes(node.children, origin) }
    : { ...node, origin };
}

/** Indexes nodes at every depth. If two have the same id, the later or deeper one is kept. */
export function indexContentNodesById(
  nodes: readonly ContentNode[],
): ReadonlyMap<string, ContentNode> {
  const index = new Map<string, ContentNode>();
  const enter = (node: ContentNode): void => {
    if (node.id) {
      index.set(node.id, node);
    }
    if (Array.isArray(node.children)) {
      node.children.forEach(enter);
    }
  };
  nodes.forEach(enter);
  return index;
}

/** The same fields in another order count as different content. */
export function sameContentIgnoringIdentity(a: ContentNode, b: ContentNode): boolean {
  return JSON.stringify(withoutIdentity(a)) === JSON.stringify(withoutIdentity(b));
}

/** Returns the node without ids and origins, at any depth. */
export function withoutIdentity(node: ContentNode): unknown {
  if (isTextLeaf(node)) {
    return node;
  }
  const { id: _id, origin: _origin, children, ...content } = node;
  return Array.isArray(children)
    ? { ...content, children: children.map(withoutIdentity) }
    : content;
}

export function isTextLeaf(node: ContentNode): boolean {
  return "text" in node && !node.type;
}
