import { expect, it } from "vitest";
import type { DagNode } from "./dag-cache.ts";
import { datasetTableNames } from "./table-names.ts";

const cacheOf = (nodes: DagNode[]) => ({ nodes, lastUpdated: "" });

/** `text` has the kind and the name of the dataset. */
function datasetOf(text: string, index: number) {
  const [kind, name = ""] = text.split(" ");
  const id = `dataset-${index}`;
  const common = { connectorVersion: "1.0.0", sourceKey: "local", input: {} };
  const csvFile = { ...common, connectorId: "csv-file", runner: "desktop" } as const;
  const managed = { ...common, connectorId: "x", runner: "server", outputTableName: name } as const;
  const source = kind === "csv" ? csvFile : managed;
  const spec = kind === "csv" ? { input: { localSourceRef: id } } : { managedDatasetId: id };
  const node = { nodeId: `node-${index}`, nodeVersionId: "1", type: "external_source", spec };
  const managedDataset = { id, sourceKind: "dcp_connector" } as const;
  return { datasetId: id, datasetName: name, source, managedDataset, node, kind };
}

it.each([
  { tagged: ["csv Sales", "managed sales"], tables: ["sales", "sales_2"] },
  {
    tagged: ["managed sales", "csv Sales", "managed SALES"],
    tables: ["sales", "sales_2", "SALES_3"],
  },
  {
    tagged: ["unloaded sales", "csv Sales", "managed sales"],
    tables: ["sales", "sales_2", "sales_3"],
  },
  { tagged: ["csv Продажи", "csv Πωλήσεις"], tables: ["_", "__2"] },
  { tagged: ["csv Orders", "managed orders"], tables: ["orders_2", "orders_3"] },
])("$tagged have the tables $tables on the first day and in a new database", (row) => {
  const orders = { nodeId: "other", type: "local_query", spec: { outputTableName: "orders" } };
  const otherChats = [cacheOf([orders])];
  const tagged = row.tagged.map(datasetOf);
  const nodes: DagNode[] = [];
  for (const [index, { datasetId, kind, node }] of tagged.entries()) {
    const names = datasetTableNames(tagged.slice(0, index + 1), cacheOf(nodes), otherChats, []);
    expect([...names.values()]).toEqual(row.tables.slice(0, index + 1));
    const spec = { ...node.spec, outputTableName: names.get(datasetId)! };
    if (kind !== "unloaded") nodes.push({ ...node, spec });
  }
  const names = datasetTableNames(tagged, cacheOf([]), otherChats, []);
  expect([...names.values()]).toEqual(row.tables);
});

it("a managed dataset keeps its table when its source names another one", () => {
  const dataset = datasetOf("managed revenue", 0);
  const spec = { ...dataset.node.spec, outputTableName: "sales" };
  const names = datasetTableNames([dataset], cacheOf([{ ...dataset.node, spec }]), [], []);
  expect([...names.values()]).toEqual(["sales"]);
});
