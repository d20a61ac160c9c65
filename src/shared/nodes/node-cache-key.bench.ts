/** How long it takes to compute the cache key of a node that depends on 10,000 other nodes. */
import { computeNodeCacheKey } from "./node-cache-key.ts";
import type { NodeSummary } from "./node-spec.ts";

/**
 * One hundred layers of 100 nodes make the 10,000 nodes of the first measurement.
 */
const LAYERS = 100;
const WIDTH = 100;

const spec = (dependsOn: string[], code = "select * from t where region = {{region}}") => ({
  kind: "local_query",
  code,
  inputs: [{ role: "data", nodeId: "region" }],
  dependsOn,
});
const summaries = new Map<string, NodeSummary>();
const add = (nodeId: string, nodeSpec: NodeSummary["spec"]) =>
  summaries.set(nodeId, {
    nodeId,
    nodeName: nodeId,
    nodeType: "local_query",
    versionId: `${nodeId}-v1`,
    spec: nodeSpec!,
  });
// Each query below fills `{{region}}` from this parameter, so the measured time includes
// substituting values.
add("region", { kind: "parameter", defaultValue: "EU" });
for (let layer = 0; layer < LAYERS; layer += 1) {
  for (let place = 0; place < WIDTH; place += 1) {
    // Each node reads two nodes of the layer below, wrapping at the edge: 5.99 reads 4.99 and 4.0.
    // The number of paths doubles with each layer, so the computation is only quick if it does not
    // walk a shared node's inputs again.
    const below = [place, (place + 1) % WIDTH].map((each) => `${layer - 1}.${each}`);
    add(`${layer}.${place}`, spec(layer === 0 ? [] : below));
  }
}

function measure(name: string, dependsOn: string[]) {
  const startedAt = performance.now();
  const { nodeResultCacheKeys } = computeNodeCacheKey({
    nodeId: "root",
    spec: spec(dependsOn),
    loadNodeSummary: (id) => summaries.get(id),
    loadDependencyVersion: (id) => `${id}-run`,
  });
  const tookMs = performance.now() - startedAt;
  const count = Object.keys(nodeResultCacheKeys).length;
  console.log(`${name}, ${count} keys: ${tookMs.toFixed(0)} ms (aim: well under 1000 ms)`);
}

measure(
  "a graph of 10,000 nodes",
  Array.from({ length: WIDTH }, (_, place) => `${LAYERS - 1}.${place}`),
);
for (let place = 0; place < 1000; place += 1) {
  add(`chain.${place}`, spec(place === 0 ? [] : [`chain.${place - 1}`]));
}
// Each node here has at most one upstream node besides the parameter, so this measures depth, not
// sharing.
measure("a chain of 1,000 nodes", ["chain.999"]);
