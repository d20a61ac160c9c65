/**
 * Pins what a report version shows: the visualizations in its content, and the nodes that they
 * read. Runs only on the server.
 */
import type { ServerTx } from "../../shared/mutator-environment.ts";
import { type NodeSpec, isNodeInput } from "../../shared/nodes/node-spec.ts";
import {
  type VisualizationLink,
  dataBindingNodeIds,
  dedupeVisualizationLinks,
  visualizationLinkInputs,
} from "../../shared/reports/report-references.ts";
import { query, queryByIds } from "../framework/statements.ts";
import { rejectDataModelTargets } from "../guards/node-targets.ts";

/**
 * One row of `report_node_items`. The field names match the SQL aliases and the JSON keys that the
 * insert reads back, so a rename must change the queries as well.
 */
export interface NodeLink {
  readonly nodeId: string;
  readonly nodeVersionId: string | null;
  readonly layout: unknown;
}

interface VisualizationVersion {
  readonly id: string;
  readonly visualizationId: string;
  readonly dataBindings: unknown;
}

/**
 * A pinned node needs just `id` and `nodeId`. `spec` is loaded to find the inputs of the node, and
 * may be null or absent.
 */
interface NodeVersion {
  readonly id: string;
  readonly nodeId: string;
  readonly spec?: NodeSpec | null;
}

/**
 * Copies the pinned rows inside the database, with the versions and layouts they have, so the new
 * version shows the same as its source. It deletes nothing first: the new version is expected to
 * have no rows yet.
 */
export async function copyReportVersionItems(
  tx: ServerTx,
  sourceVersionId: string,
  newVersionId: string,
): Promise<void> {
  // The table and column names become part of the SQL text, so they must be constants from this
  // function. The two ids are bound as parameters.
  const copy = (table: string, columns: string, select = "select") =>
    query(
      tx,
      `insert into ${table} (report_version_id, organization_id, ${columns})
       ${select} $2::uuid, organization_id, ${columns} from ${table} where report_version_id = $1`,
      [sourceVersionId, newVersionId],
    );
  await copy("report_items", "visualization_id, viz_version_id, layout");
  await copy("report_node_items", "node_id, node_version_id, layout");
  // Several rows of the source for the same flow become one row, since the columns copied here are
  // equal in them.
  await copy("report_flows", "flow_id", "select distinct");
}

/**
 * Reads the old links, works out the new ones in memory, and then replaces the rows. The old links
 * must be read before `replaceLinks` deletes them, because the layouts exist nowhere else in this
 * code.
 */
export async function rebuildReportVersionItems(
  tx: ServerTx,
  versionId: string,
  content: unknown,
  orgId: string,
): Promise<void> {
  const existingVisualizationLinks = await query<VisualizationLink>(
    tx,
    `select visualization_id as "visualizationId", viz_version_id as "visualizationVersionId", layout
     from report_items where report_version_id = $1`,
    [versionId],
  );
  const existingNodeLinks = await query<NodeLink>(
    tx,
    `select node_id as "nodeId", node_version_id as "nodeVersionId", layout
     from report_node_items where report_version_id = $1`,
    [versionId],
  );
  const inputs = visualizationLinkInputs({ content, existingVisualizationLinks });
  // The data bindings of the visualizations that were pinned so far show which nodes were there
  // for their sake. A link without a pinned version is judged by the newest version of its
  // visualization.
  const previousVisualizationVersions = [
    ...(await queryByIds<Pick<VisualizationVersion, "dataBindings">>(
      tx,
      `select data_bindings as "dataBindings" from dag_visualization_versions
       where organization_id = $1 and id = any($2::uuid[])`,
      orgId,
      inputs.existingVisualizationVersionIds,
    )),
    ...(await loadNewestVersions(tx, orgId, inputs.existingVisualizationIdsWithoutVersion)),
  ];
  // A visualization of the content that has no version in this organization yields no row here,
  // and so gets no link.
  const contentVisualizationVersions = await loadNewestVersions(
    tx,
    orgId,
    inputs.contentVisualizationIds,
  );
  const { visualizationLinks, nodeLinks } = mergeReportVersionLinks({
    existingVisualizationLinks,
    existingNodeLinks,
    previousVisualizationVersions,
    contentVisualizationVersions,
    contentNodeVersions: await loadLatestNodeVersionClosure(
      tx,
      orgId,
      dataBindingNodeIds(contentVisualizationVersions),
    ),
  });
  // Checks the kept links as well as the new ones, and does so before the first delete.
  await rejectDataModelTargets(tx, {
    nodeIds: nodeLinks.map(({ nodeId }) => nodeId),
    organizationId: orgId,
  });

  // Deletes before inserting, so a link that is in both the old and the new set does not meet its
  // old row. An empty list leaves the version without rows.
  const replaceLinks = async (
    table: string,
    columns: string,
    fields: string,
    links: readonly object[],
  ) => {
    await query(tx, `delete from ${table} where report_version_id = $1`, [versionId]);
    // `link.*` is matched to the columns by position, so `fields` must list them in the order of
    // `columns`. The names in `fields` are quoted because they must equal the JSON keys including
    // their case. The organization comes from the version's own row, and without such a row
    // nothing is inserted. The cast through text lets the database parse the serialized string
    // itself.
    await query(
      tx,
      `insert into ${table} (report_version_id, organization_id, ${columns}, layout)
       select v.id, v.organization_id, link.*
       from report_versions v, jsonb_to_recordset($2::text::jsonb) as link(${fields}, layout jsonb)
       where v.id = $1`,
      [versionId, JSON.stringify(links)],
    );
  };
  await replaceLinks(
    "report_items",
    "visualization_id, viz_version_id",
    `"visualizationId" uuid, "visualizationVersionId" uuid`,
    visualizationLinks,
  );
  await replaceLinks(
    "report_node_items",
    "node_id, node_version_id",
    `"nodeId" uuid, "nodeVersionId" uuid`,
    nodeLinks,
  );
}

/**
 * `distinct on` keeps the first row of each visualization, so the sort decides which one is the
 * newest. PostgreSQL puts nulls first in a descending sort, hence `nulls last`: of the ordinals
 * null, 3 and 5, the row with 5 is kept.
 */
function loadNewestVersions(tx: ServerTx, orgId: string, visualizationIds: readonly string[]) {
  return queryByIds<VisualizationVersion>(
    tx,
    `select distinct on (visualization_id)
       id, visualization_id as "visualizationId", data_bindings as "dataBindings"
     from dag_visualization_versions
     where organization_id = $1 and visualization_id = any($2::uuid[])
     order by visualization_id, version_ordinal desc nulls last`,
    orgId,
    visualizationIds,
  );
}

/**
 * Returns the newest versions of these nodes and of all their inputs at every depth. Ignores
 * `dependsOn`.
 */
export async function loadLatestNodeVersionClosure(
  tx: ServerTx,
  orgId: string,
  nodeIds: readonly string[],
): Promise<readonly NodeVersion[]> {
  const versions: NodeVersion[] = [];
  // Ids are added before their query runs, so a cycle ends the loop, and a node without versions
  // is not asked for again.
  const asked = new Set<string>();
  // Each round asks for one level of the graph in a single query. If A reads B and C, and both
  // read D, the rounds ask for A, then B and C, then D. D is listed twice in the last round, but
  // `distinct on` returns one version of it.
  for (let ids = nodeIds; ids.length > 0;) {
    ids.forEach((id) => asked.add(id));
    const level = await queryByIds<NodeVersion>(
      tx,
      `select distinct on (node_id) id, node_id as "nodeId", spec from node_versions
       where organization_id = $1 and node_id = any($2::uuid[])
       order by node_id, version_ordinal desc nulls last`,
      orgId,
      ids,
    );
    versions.push(...level);
    // A spec that is missing, or whose inputs are not an array, counts as having no inputs.
    const inputs = level.flatMap(({ spec }) => (Array.isArray(spec?.inputs) ? spec.inputs : []));
    ids = inputs
      .filter(isNodeInput)
      .map(({ nodeId }) => nodeId)
      .filter((id) => !asked.has(id));
  }
  return versions;
}

/**
 * Pins the visualizations and nodes in the content to their newest versions, and keeps their
 * layouts. Removes nodes that only earlier visualizations read. All other nodes stay pinned to the
 * same versions.
 */
export function mergeReportVersionLinks(input: {
  readonly existingVisualizationLinks: readonly VisualizationLink[];
  readonly existingNodeLinks: readonly NodeLink[];
  readonly previousVisualizationVersions: readonly Pick<VisualizationVersion, "dataBindings">[];
  readonly contentVisualizationVersions: readonly VisualizationVersion[];
  readonly contentNodeVersions: readonly NodeVersion[];
}): {
  readonly visualizationLinks: readonly VisualizationLink[];
  readonly nodeLinks: readonly NodeLink[];
} {
  // A visualization that was not linked before has no entry here and gets the layout null.
  const visualizationLayouts = new Map(
    input.existingVisualizationLinks.map((link) => [link.visualizationId, link.layout]),
  );
  const visualizationLinks = input.contentVisualizationVersions.map(({ id, visualizationId }) => ({
    visualizationId,
    visualizationVersionId: id,
    layout: visualizationLayouts.get(visualizationId) ?? null,
  }));

  // Taken from all existing links, before the filter below, so a node that is dropped there and
  // added again by the content keeps its layout.
  const nodeLayouts = new Map(input.existingNodeLinks.map((link) => [link.nodeId, link.layout]));
  const bound = new Set(dataBindingNodeIds(input.previousVisualizationVersions));
  // Suppose A, B and C are linked, earlier visualizations read A and B, and the content reads B.
  // The filter leaves C, and the loop below adds B at its newest version, so A is gone and C keeps
  // its old version.
  const nodeLinks = new Map(
    input.existingNodeLinks
      .filter(({ nodeId }) => !bound.has(nodeId))
      .map((link) => [link.nodeId, link]),
  );
  // Setting by node id replaces a kept link to the same node, so the result has one link per node.
  for (const { id, nodeId } of input.contentNodeVersions) {
    nodeLinks.set(nodeId, { nodeId, nodeVersionId: id, layout: nodeLayouts.get(nodeId) ?? null });
  }
  return {
    visualizationLinks: dedupeVisualizationLinks(visualizationLinks),
    nodeLinks: [...nodeLinks.values()],
  };
}
