import { symlink } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "@effect/vitest";
import { Effect, Schema } from "effect";
import { sha256Hex } from "../../../base/hashing.ts";
import type { DcpPluginManifest } from "../../contract/plugin-manifest.ts";
import { DcpValidationReport } from "../../contract/validation-report.ts";
import { apiSourceJson, sqlSourceJson } from "../../testing/sample-sources.ts";
import { buildPluginArtifact } from "../build/build-plugin.ts";
import { DcpPluginPathBoundaryError } from "../plugin-files.ts";
import { authoredManifest, authoredPluginFiles, recordedRows } from "../testing/authored-plugin.ts";
import { sampleManifest, writeFiles, writeSamplePlugin } from "../testing/sample-plugin.ts";
import { tempFolder } from "../testing/temp-folder.ts";
import { validatePluginDirectory } from "./validate-plugin.ts";

/** Returns the failed checks and the warnings, as "status id: message". */
function notable({ checks }: DcpValidationReport): string[] {
  return checks
    .filter(({ status }) => status === "failed" || status === "warning")
    .map(({ checkId, status, message }) => `${status} ${checkId}: ${message}`);
}

const [source] = sampleManifest.sources;
const declared = (names: string[]) => ({
  type: "declared" as const,
  schema: { fields: names.map((name) => ({ name, type: "string" as const })) },
});

describe("validatePluginDirectory", () => {
  it.scopedLive("passes a valid plugin, and names its build in the report", () =>
    Effect.gen(function* () {
      const pluginPath = yield* tempFolder;
      yield* writeFiles(pluginPath, authoredPluginFiles);
      const build = yield* buildPluginArtifact({ pluginPath });
      const { ok, report, testRun } = yield* validatePluginDirectory({ pluginPath });
      expect(notable(report)).toEqual([]);
      expect(ok && testRun.ok).toBe(true);
      expect(report.artifact?.artifactVersion).toBe(build.artifactVersion);
      expect(report.permissions.networkHosts).toEqual(["api.shop.test"]);
      expect(testRun.sources).toMatchObject([
        {
          sourceKey: "orders",
          rowCount: 2,
          sampleRows: recordedRows,
          observedFields: ["city", "id"],
        },
      ]);
      const { reportId, ...content } = report;
      expect(reportId).toBe(sha256Hex(JSON.stringify(content)));
      const written: unknown = JSON.parse(JSON.stringify(report));
      expect(Schema.decodeUnknownSync(DcpValidationReport)(written)).toEqual(written);
    }),
  );

  it.scopedLive("reports all problems of a draft at once", () =>
    Effect.gen(function* () {
      const pluginPath = yield* tempFolder;
      const key = `AKIA${"A1".repeat(8)}`; // looks like a key of AWS
      const manifest: DcpPluginManifest = {
        ...sampleManifest,
        trust: { ...sampleManifest.trust, sandboxRequired: false },
        sources: [
          { ...source!, sourceKey: "../up" },
          { ...source!, schemaStrategy: declared(["a", "b"]) },
          {
            ...source!,
            schemaStrategy: declared([]),
          },
          { ...source!, sourceKey: "api" },
          { ...source!, sourceKey: "sql" },
          { ...source!, sourceKey: "broken" },
          {
            ...source!,
            sourceKey: "documented",
            schemaStrategy: declared(["c"]),
            documentation: {
              mode: "declared_schema",
              revision: "1",
              datasetDescription: "d",
              references: [],
            },
          },
        ],
      };
      yield* writeFiles(pluginPath, {
        "manifest.json": manifest,
        "src/index.js": `fetch("https://hidden.example"); context.secrets.KEY; exec("ls");`,
        "src/authored-sources/api.json": apiSourceJson({ sourceKey: "api" }),
        "src/authored-sources/broken.json": "{}",
        "src/authored-sql-sources/sql.json": sqlSourceJson({ sourceKey: "sql" }),
        "tests/fixtures/open.json": { rows: [{ a: key }] },
        "tests/fixtures/broken.authored.json": "{}",
      });
      const { ok, report, testRun } = yield* validatePluginDirectory({ pluginPath });
      expect(ok).toBe(false);
      expect(notable(report)).toEqual([
        'failed sources.path.../up: Source key "../up" is not safe for source and fixture file paths.',
        'failed sources.unique: Duplicate sourceKey "open". Each source in a plugin must have a unique sourceKey.',
        'warning sources.schema.fields: Source "open" declares an empty tabular schema.',
        'failed sources.documentation.fields: Source "documented" opts into declared-schema documentation but does not describe every field.',
        "warning source.exports.manifest: Source entrypoint does not appear to export or reference manifest.",
        "warning source.exports.connectors: Source entrypoint does not appear to export connectors.",
        "failed build.artifact: Built plugin artifact was not found. Build the draft before installing or running live sample loads.",
        'warning fixtures.open: Fixture for source "open" is missing declared fields: b.',
        `failed authored.fixture.api: Authored source "api" requires deterministic fixture ${pluginPath}/tests/fixtures/api.authored.json.`,
        'failed authored.fixture.broken: Authored fixture could not be decoded or executed for source "broken".',
        `failed authored-sql.fixture.sql: Known-SQL source "sql" requires deterministic fixture ${pluginPath}/tests/fixtures/sql.authored-sql.json.`,
        "failed build.freshness: Build metadata is missing or unreadable. Rebuild before validating.",
        "failed security.secret-leakage: Potential credentials found in: tests/fixtures/open.json.",
        'failed install.policy.UndeclaredNetworkHost: Validation observed network host "api.shop.test" outside the declared and approved host lists.',
        'failed install.policy.UndeclaredNetworkHost: Validation observed network host "hidden.example" outside the declared and approved host lists.',
        'failed install.policy.UndeclaredSecretScope: Validation observed secret scope "KEY" outside the declared and approved scope lists.',
        "failed install.policy.UndeclaredProcessAccess: Validation reported subprocess access above the approved ceiling.",
        "failed install.policy.SandboxRequired: Customer-local plugins must declare trust.sandboxRequired=true.",
      ]);
      expect(report).toMatchObject({
        schemaValidation: { manifestValid: true, inputSchemasValid: false },
        securityChecks: {
          secretLeakage: false,
          sandboxCompliance: false,
          networkHostsValid: false,
          issues: [{ severity: "error" }],
        },
      });
      expect(report.artifact).toBeUndefined();
      expect(testRun.sources.map(({ sourceKey }) => sourceKey)).toHaveLength(6);
    }),
  );

  it.scopedLive("reports a change after the build, and a recording that is not JSON", () =>
    Effect.gen(function* () {
      const pluginPath = yield* tempFolder;
      yield* writeFiles(pluginPath, authoredPluginFiles);
      yield* buildPluginArtifact({ pluginPath });
      yield* writeFiles(pluginPath, { "tests/fixtures/orders.json": "[" });
      const { report } = yield* validatePluginDirectory({ pluginPath });
      expect(notable(report)).toEqual([
        "failed fixtures.path-security: Fixture paths must remain inside the canonical fixture directory and may not contain symbolic links.",
        "failed build.freshness: Plugin source or manifest changed after the last build. Rebuild before validating.",
      ]);
    }),
  );

  it.scopedLive("lists the required and optional credentials that a person provides", () =>
    Effect.gen(function* () {
      const pluginPath = yield* tempFolder;
      const binding = {
        scopes: ["other", "open"],
        provider: "local_environment",
        visibility: "cloud_user",
        valuePolicy: "runtime_injection",
        required: false,
        label: "Key",
      } as const;
      yield* writeSamplePlugin(pluginPath, {
        "manifest.json": {
          ...authoredManifest,
          sources: [source, { ...source!, sourceKey: "second" }],
          auth: { type: "connection", connectionKinds: ["github", "jira"] },
          trust: {
            ...sampleManifest.trust,
            secretBindings: [
              { ...binding, key: "A", envVar: "TOKEN", connectionKind: "none" },
              { ...binding, key: "B", connectionKind: "jira", scopes: [] },
            ],
          },
        },
      });
      const options = { pluginPath, requireBuild: false };
      const { testRun } = yield* validatePluginDirectory(options);
      const all = ["open", "second"];
      expect(testRun.hitlRequirements).toEqual([
        { type: "environment", key: "TOKEN", label: "Key", required: false, sourceKeys: ["open"] },
        { type: "oauth_connection", key: "jira", label: "Key", required: false, sourceKeys: all },
        {
          type: "oauth_connection",
          key: "github",
          label: "github connection",
          required: true,
          sourceKeys: all,
        },
      ]);
      expect(testRun.diagnostics.at(-1)).toMatchObject({
        checkId: "hitl.requirements",
        status: "warning",
      });
    }),
  );

  it.scopedLive("fails without a report if there is a symlink among the source files", () =>
    Effect.gen(function* () {
      const pluginPath = yield* tempFolder;
      yield* writeSamplePlugin(pluginPath);
      yield* Effect.promise(() => symlink("/etc", join(pluginPath, "src", "system")));
      const error = yield* Effect.flip(validatePluginDirectory({ pluginPath }));
      expect(error).toBeInstanceOf(DcpPluginPathBoundaryError);
    }),
  );
});
