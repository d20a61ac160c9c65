/** Sample sources for tests, described in JSON as an author would write them into a file. */
import {
  type DcpKnownSqlSourceSpec,
  decodeKnownSqlSourceSpec,
} from "../authored/known-sql-spec.ts";
import { type DcpAuthoredSourceSpec, decodeAuthoredSourceSpec } from "../authored/source-spec.ts";

/** Returns a source that reads the orders of a shop. `members` replaces fields of the sample. */
export function apiSourceJson(members: object = {}) {
  return {
    version: "1.0.0",
    kind: "rest",
    sourceKey: "orders",
    label: "Orders",
    inputSchemaKey: "orders",
    input: { fields: [{ name: "shop", type: "string", required: true }] },
    auth: { secretKeys: [] },
    request: {
      url: "https://api.shop.test/v1/shops/{{input.shop}}/orders",
      method: "GET",
      query: {},
      headers: {},
    },
    response: { rowsPath: "data" },
    pagination: { type: "none" },
    freshness: { type: "no_cache" },
    incremental: { supported: false },
    schemaStrategy: { type: "inferred" },
    maxRowsPerExecution: 1_000,
    contractEvidence: {
      type: "captured_fixture",
      command: "curl https://api.shop.test/v1/shops/north/orders",
      capturedAt: "2026-05-01",
    },
    ...members,
  };
}

export const apiSource = (members?: object): DcpAuthoredSourceSpec =>
  decodeAuthoredSourceSpec(apiSourceJson(members));

/** Returns a source that runs a user's SQL on a warehouse, with the policy "lake". */
export function sqlSourceJson(members: object = {}) {
  return {
    version: "1.0.0",
    kind: "known_sql",
    engine: "postgres",
    policyId: "lake",
    sourceKey: "sales",
    label: "Sales",
    inputSchemaKey: "sales",
    auth: { secretKeys: [] },
    query: { sqlField: "sql", parametersField: "parameters" },
    fingerprint: { type: "none" },
    schemaStrategy: { type: "dynamic" },
    features: { schemaDiscovery: true, dryRun: false },
    maxRowsPerExecution: 1_000,
    contractEvidence: { type: "captured_fixture", command: "psql", capturedAt: "2026-05-01" },
    ...members,
  };
}

export const sqlSource = (members?: object): DcpKnownSqlSourceSpec =>
  decodeKnownSqlSourceSpec(sqlSourceJson(members));
