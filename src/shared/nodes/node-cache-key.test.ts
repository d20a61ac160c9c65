/*
 * Checks how the identity of a node's result is built and how `computeNodeCacheKey` carries
 * identities through a graph of nodes. The first group tests identities directly, some against
 * literal hashes. The second calls `keysOf` on small graphs, often before and after a change, to
 * see which keys differ. The last cases choose between a run's id and its cache key as the data
 * version.
 */
import { describe, expect, it } from "vitest";
import { computeNodeCacheKey } from "./node-cache-key.ts";
import {
  buildDcpSourceIdentityPayload,
  computeNodeResultIdentity,
  nodeDataIdentity,
  nodeRunDataVersion,
  sourceFingerprintIdentityParts,
} from "./node-identity.ts";
import type { NodeSpec } from "./node-spec.ts";
import { SqlParameterSubstitutionError } from "./sql-parameters.ts";

describe("the identity of a result", () => {
  it("a result's identity is the hash of its canonical JSON", () => {
    // The literal hash makes a change to the payload or its serialization fail here, since that
    // would give unchanged nodes new keys.
    expect(
      nodeDataIdentity({
        nodeId: "n",
        renderedContent: "select 1",
        upstreamDataVersions: ["b", "a"],
      }),
    ).toBe("node-data:ad926da017758fba");
  });

  it('the identity contains "latest" for a managed dataset without a version number', () => {
    const spec = { kind: "managed_dataset_source", managedDatasetId: "d" };
    // The text "2" is not a version number.
    for (const materializationVersion of [undefined, "latest", "2"]) {
      // All three cases share one hash, so an absent version, "latest" and a text that looks like
      // a number give the same identity.
      expect(
        computeNodeResultIdentity({
          nodeId: "n",
          spec: { ...spec, materializationVersion },
          renderedContent: "x",
          upstreamDataVersions: ["a"],
        }),
      ).toBe("node-data:59cc161c97cc147a");
    }
  });

  it("the identity contains an external source's stored input, and null for absent fields", () => {
    const spec = { kind: "external_source", connectorId: "c", input: { q: "{{q}}" } };
    expect(
      buildDcpSourceIdentityPayload({ nodeId: "n", spec, renderedContent: "filled" }),
    ).toMatchObject({
      normalizedInput: { q: "{{q}}" },
      renderedContent: "filled",
      connectionId: null,
      options: null,
      pushdownHints: null,
      sourceFingerprint: null,
      upstreamDataVersions: [],
    });
  });

  // With "ttl", both time entries and `expiresAt` drop out, so seeing the same data at another
  // time gives the same parts. With "none", the `observedAt` value 8 becomes the nonce, so another
  // time gives other parts.
  it.each([
    ["ttl", ["etag:1"], null, null],
    ["strong", ["Expires-At:9", "observedAt:8", "etag:1"], "9", null],
    ["none", ["Expires-At:9", "observedAt:8", "etag:1"], "9", "8"],
  ] as const)(
    'a fingerprint of strength "%s" adds the key parts %j to the identity',
    (strength, keyParts, expiresAt, nonce) => {
      expect(
        sourceFingerprintIdentityParts({
          keyParts: ["Expires-At:9", "observedAt:8", "etag:1"],
          strength,
          expiresAt: "9",
          observedAt: "8",
        }),
      ).toEqual({ keyParts, strength, expiresAt, noneExecutionNonce: nonce });
    },
  );
});

describe("computeNodeCacheKey", () => {
  const query = (code: string, ...upstream: string[]): NodeSpec => ({
    kind: "local_query",
    code,
    inputs: upstream.map((nodeId) => ({ role: "data", nodeId })),
  });
  const graph: Record<string, NodeSpec> = {
    warehouse: { kind: "warehouse_query", code: "select 1" },
    region: { kind: "parameter", label: "region", defaultValue: "EU" },
    plain: query("select 2"),
    left: query("select * from w where r = {{region}}", "warehouse", "region"),
    right: query("select * from p", "plain"),
    root: query("select * from l, r", "left", "right", "missing"),
  };

  /**
   * Returns the cache keys of all nodes in the graph, given their latest runs and the parameters.
   */
  function keysOf(
    runs: Record<string, string> = {},
    parameterValues: Record<string, unknown> = {},
    nodes = graph,
  ) {
    // Gives undefined for an id outside the graph, which is why `missing` has no version.
    const summary = (nodeId: string) =>
      nodes[nodeId] && {
        nodeId,
        nodeName: "",
        nodeType: nodes[nodeId].kind,
        versionId: "v",
        spec: nodes[nodeId],
      };
    const result = computeNodeCacheKey({
      nodeId: "root",
      spec: nodes["root"]!,
      parameterValues,
      loadNodeSummary: summary,
      loadDependencyVersion: (id) => runs[id] ?? `${id}-run`,
    });
    return { root: result.cacheKey, ...result.nodeResultCacheKeys };
  }
  const changed = (before: Record<string, string>, after: Record<string, string>) =>
    Object.keys(after).filter((id) => before[id] !== after[id]);

  it("a node's key changes only if something that the node uses has changed", () => {
    const before = keysOf();
    // `warehouse` and `plain` have no inputs, so their stored versions are used and no key is
    // computed for them.
    expect(Object.keys(before)).toEqual(["root", "left", "right"]);
    expect(changed(before, keysOf())).toEqual([]);
    expect(changed(before, keysOf({ warehouse: "new-run" }))).toEqual(["root", "left"]);
    expect(changed(before, keysOf({ plain: "new-key" }))).toEqual(["root", "right"]);
    // `region` has no version. Its value reaches the key of `left` through the rendered code,
    // where EU becomes US.
    expect(changed(before, keysOf({}, { region: "US" }))).toEqual(["root", "left"]);
    // No key contains the run of a parameter, of a query with inputs, or of a missing node.
    expect(changed(before, keysOf({ region: "x", left: "x", missing: "x" }))).toEqual([]);
    // The order of a node's inputs must not count, or rearranging them would give the same data a
    // new key.
    const reordered = { ...graph, root: query("select * from l, r", "right", "missing", "left") };
    expect(changed(before, keysOf({}, {}, reordered))).toEqual([]);
  });

  it("throws the error of an upstream node whose content cannot be rendered", () => {
    const nodes = { ...graph, left: query("{{p}}", "warehouse") };
    // The empty list for `p` cannot be put into the code of `left`, and the error passes through
    // `computeNodeCacheKey` uncaught.
    expect(() => keysOf({}, { p: [] }, nodes)).toThrow(SqlParameterSubstitutionError);
  });

  it("handles a chain of 5,000 nodes without a stack overflow", () => {
    const link = (_: unknown, place: number) => [`${place}`, query("", `${place - 1}`)] as const;
    // Node 0 reads `-1`, a query without inputs, which gets no key. So the 5,000 chain nodes and
    // the root make 5,001 keys.
    const nodes = { ...Object.fromEntries(Array.from({ length: 5000 }, link)), "-1": graph.plain };
    const chain = { ...nodes, root: query("", "4999") };
    expect(Object.keys(keysOf({}, {}, chain as typeof graph))).toHaveLength(5001);
  });

  it("uses the stored version of a node that is reached again in a cycle", () => {
    // The walk goes from the root to `a` to `b`, and `b` reads `a` while `a` is still unfinished.
    // So `b` is computed from "stored", and `a` then from the key of `b`.
    const nodes = { a: query("a", "b"), b: query("b", "a"), root: query("r", "a") };
    const keys = keysOf({ a: "stored" }, {}, nodes);
    const b = nodeDataIdentity({
      nodeId: "b",
      renderedContent: "b",
      upstreamDataVersions: ["stored"],
    });
    expect(keys).toMatchObject({
      b,
      a: nodeDataIdentity({ nodeId: "a", renderedContent: "a", upstreamDataVersions: [b] }),
    });
  });
});

// An empty spec leaves the choice to the node type. In the third row, the spec's kind overrules
// the type `local_query`.
it.each([
  ["warehouse_query", {}, "run"],
  ["local_query", {}, "key"],
  ["local_query", { kind: "external_source" }, "run"],
  ["external_source", { kind: "model" }, "run"],
])(
  "uses the run's id or cache key as the data version of a %s with the spec %j: %s",
  (nodeType, spec, version) => {
    expect(nodeRunDataVersion({ nodeType, spec, run: { id: "run", cacheKey: "key" } })).toBe(
      version,
    );
  },
);
