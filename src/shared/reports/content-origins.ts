/**
 * Who wrote the nodes of a report's content. An edit keeps the origin of what it left unchanged, so
 * the content before and after it is compared node by node.
 */

export interface ContentNode {
  readonly id?: string;
  /** For example "human". */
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

/** A copy whose nodes all have this origin. Text leaves never carry one. */
export function applyOriginToNode(node: ContentNode, origin: string): ContentNode {
  if (isTextLeaf(node)) {
    return node;
  }
  return Array.isArray(node.children)
    ? { ...node, origin, children: applyOriginToNodes(node.children, origin) }
    : { ...node, origin };
}

/** Nodes at every depth. Of two with one id, the later or deeper counts. */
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

/** The order of fields counts: the same fields in another order are other content. */
export function sameContentIgnoringIdentity(a: ContentNode, b: ContentNode): boolean {
  return JSON.stringify(withoutIdentity(a)) === JSON.stringify(withoutIdentity(b));
}

/** What a node says, without ids and origins at any depth. */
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
