/**
 * Finds what a report shows: the visualizations in its layout, and the nodes whose data they draw.
 * Layouts and data bindings were stored without a schema, so invalid entries are ignored.
 */
import { isObjectRecord } from "../../base/untyped-values.ts";

/** A visualization that a report version shows, with the pinned version of the visualization. */
export interface VisualizationLink {
  readonly visualizationId: string;
  readonly visualizationVersionId?: string | null | undefined;
  readonly layout?: unknown;
}

export interface VisualizationIdIssue {
  readonly field: "visualizationId";
  readonly value: string;
  /** The keys and list positions from the layout's root down to the field. */
  readonly path: readonly (string | number)[];
  readonly reason: "empty";
}

/** Returns the distinct visualization ids of a layout, and an issue for each empty id. */
export function collectVisualizationIds(layout: unknown): {
  readonly visualizationIds: readonly string[];
  readonly issues: readonly VisualizationIdIssue[];
} {
  const visualizationIds = new Set<string>();
  const issues: VisualizationIdIssue[] = [];
  const walk = (value: unknown, path: readonly (string | number)[]): void => {
    if (Array.isArray(value)) {
      value.forEach((item, index) => walk(item, [...path, index]));
    } else if (isObjectRecord(value)) {
      const { visualizationId, children } = value;
      if (visualizationId === "") {
        const field = "visualizationId";
        issues.push({ field, value: "", path: [...path, field], reason: "empty" });
      } else if (typeof visualizationId === "string") {
        visualizationIds.add(visualizationId);
      }
      if (Array.isArray(children)) {
        walk(children, [...path, "children"]);
      }
    }
  };
  walk(layout, []);
  return { visualizationIds: [...visualizationIds], issues };
}

export function contentVisualizationIds(layout: unknown): readonly string[] {
  return collectVisualizationIds(layout).visualizationIds;
}

/** Returns the distinct ids of the nodes whose data the visualization versions draw. */
export function dataBindingNodeIds(
  items: readonly { readonly dataBindings?: unknown }[],
): readonly string[] {
  return [...collectBindingNodeIdSet(items)].filter((nodeId) => nodeId !== "");
}

/** Like `dataBindingNodeIds`, but returns a set, which may contain the empty id. */
export function collectBindingNodeIdSet(
  items: readonly { readonly dataBindings?: unknown }[],
): ReadonlySet<string> {
  const bindings = items.flatMap(({ dataBindings }): readonly unknown[] =>
    Array.isArray(dataBindings) ? dataBindings : [],
  );
  return new Set(
    bindings
      .map((binding) => (isObjectRecord(binding) ? binding.nodeId : undefined))
      .filter((nodeId) => typeof nodeId === "string"),
  );
}

/** Keeps the first link of each visualization. */
export function dedupeVisualizationLinks<Link extends VisualizationLink>(
  links: readonly Link[],
): readonly Link[] {
  const seen = new Set<string>();
  return links.filter(({ visualizationId }) => {
    const isFirst = !seen.has(visualizationId);
    seen.add(visualizationId);
    return isFirst;
  });
}

/** Returns the ids that a caller needs to rewrite the visualization links of a report version. */
export function visualizationLinkInputs(input: {
  readonly content: unknown;
  readonly existingVisualizationLinks: readonly VisualizationLink[];
}) {
  const { content, existingVisualizationLinks: links } = input;
  return {
    contentVisualizationIds: contentVisualizationIds(content),
    existingVisualizationVersionIds: links
      .map((link) => link.visualizationVersionId)
      .filter((versionId) => typeof versionId === "string"),
    existingVisualizationIdsWithoutVersion: links
      .filter((link) => !link.visualizationVersionId)
      .map((link) => link.visualizationId),
  };
}
