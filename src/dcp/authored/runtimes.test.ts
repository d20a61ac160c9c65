import { globSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { expect, it } from "vitest";
import { inBareIsolate } from "../testing/bare-isolate.ts";

async function bundle(pluginText: string): Promise<string> {
  const { outputFiles } = await build({
    stdin: { contents: pluginText, resolveDir: import.meta.dirname },
    bundle: true,
    write: false,
    format: "esm",
    platform: "node",
    alias: {
      "@halvex/dcp/authored-sources": modulePath("authored-sources-runtime.ts"),
      "@halvex/dcp/authored-sql-sources": modulePath("authored-sql-sources-runtime.ts"),
    },
  });
  return outputFiles[0]!.text;
}

const modulePath = (name: string) => fileURLToPath(new URL(name, import.meta.url));

it("an API source runs without Node.js", async () => {
  const plugin = await bundle(`
    import { createAuthoredSourceConnector, decodeAuthoredSourceSpec } from "@halvex/dcp/authored-sources";
    const source = decodeAuthoredSourceSpec({
      version: "1.0.0", kind: "rest", sourceKey: "orders", label: "Orders", inputSchemaKey: "orders",
      input: { fields: [{ name: "shop", type: "string", required: true }] },
      auth: { secretKeys: [] },
      request: { url: "https://api.shop.test/{{input.shop}}/orders", method: "GET", query: { size: "2" }, headers: {} },
      response: { rowsPath: "data" },
      pagination: { type: "cursor", requestParameter: "after", responseCursorPath: "next", maxPages: 5 },
      freshness: { type: "ttl", ttlSeconds: 60 },
      incremental: { supported: false },
      schemaStrategy: { type: "inferred" },
      maxRowsPerExecution: 100,
      contractEvidence: { type: "captured_fixture", command: "curl", capturedAt: "2026-05-01" },
    });
    export const connector = createAuthoredSourceConnector({
      pluginId: "shop", pluginVersion: "1.0.0", label: "Shop", auth: source.auth, source,
    });`);

  const run = await inBareIsolate(
    plugin,
    `async ({ connector }) => {
      const asked = [];
      const httpFetch = async (url) => {
        const json = async () => ({ data: [{ id: asked.push(url) }], next: asked.length < 2 ? "b c" : null });
        return { status: 200, ok: true, url, headers: { entries: () => [] }, json };
      };
      const context = { now: new Date(0), capabilities: { httpFetch } };
      const { rows } = await connector.execute(connector.normalizeInput({ shop: "north" }), context);
      return { asked, rows };
    }`,
  );

  expect(run).toEqual({
    asked: [
      "https://api.shop.test/north/orders?size=2",
      "https://api.shop.test/north/orders?size=2&after=b%20c",
    ],
    rows: [{ id: 1 }, { id: 2 }],
  });
});

it("a Known-SQL source runs without Node.js", async () => {
  const plugin = await bundle(`
    import { createKnownSqlSourceConnector, decodeKnownSqlSourceSpec } from "@halvex/dcp/authored-sql-sources";
    const source = decodeKnownSqlSourceSpec({
      version: "1.0.0", kind: "known_sql", engine: "postgres", policyId: "lake", sourceKey: "sales",
      label: "Sales", inputSchemaKey: "sales", auth: { secretKeys: [] },
      query: { sqlField: "sql", parametersField: "parameters" },
      fingerprint: { type: "none" }, schemaStrategy: { type: "dynamic" },
      features: { schemaDiscovery: false, dryRun: false }, maxRowsPerExecution: 10,
      contractEvidence: { type: "captured_fixture", command: "psql", capturedAt: "2026-05-01" },
    });
    export const connector = createKnownSqlSourceConnector({
      pluginId: "shop", pluginVersion: "1.0.0", label: "Shop", auth: source.auth, source,
    });`);

  const run = await inBareIsolate(
    plugin,
    `async ({ connector }) => {
      const localSqlTransport = async ({ sql, limit }) => ({ rows: [{ sql, limit }], fields: [], diagnostics: [] });
      const context = { now: new Date(0), capabilities: { localSqlTransport } };
      return (await connector.execute(connector.normalizeInput({ sql: " select 1 " }), context)).rows;
    }`,
  );

  expect(run).toEqual([{ sql: "select 1", limit: 10 }]);
});

it("the contract and the kit load without Node.js, except for the kit's own fetch", async () => {
  const modules = globSync(["../contract/*.ts", "../kit/*.ts"], { cwd: import.meta.dirname })
    .filter((path) => !path.endsWith(".test.ts") && !path.endsWith("fetch-json.ts"))
    .map((path) => `export * from "${path}";`);
  const used = await inBareIsolate(
    await bundle(modules.join("\n")),
    `({ strongFixtureConnector, DcpTrustTier, canonicalJson }) =>
      [strongFixtureConnector.render({ dataset: "a" }), DcpTrustTier.literals.length, canonicalJson({ b: 1, a: 2 })]`,
  );
  expect(used).toEqual(["fixture://a", 4, '{"a":2,"b":1}']);
});

it("a plugin that decodes no specification does not contain the schema library", async () => {
  const runtime = '"@halvex/dcp/authored-sources"';
  const connector = await bundle(`export { createAuthoredSourceConnector } from ${runtime};`);
  const decoder = await bundle(`export { decodeAuthoredSourceSpec } from ${runtime};`);
  expect(connector).not.toContain("ParseError");
  expect(decoder).toContain("ParseError");
});
