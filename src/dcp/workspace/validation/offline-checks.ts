/**
 * Checks a plugin's manifest, sources, build output and recorded data. Runs no code of the plugin,
 * and sends no requests. Problems do not make the functions fail, so that an author sees all of
 * them at once.
 */
import { Effect } from "effect";
import { errorMessage } from "../../../base/error-cause.ts";
import { readSourceManifest } from "../build/artifact.ts";
import { SOURCE_ENTRYPOINTS } from "../build/build-plugin.ts";
import { nowIso } from "../now.ts";
import { findPluginPath, readPluginFile, readPluginTextFile } from "../plugin-files.ts";
import { ENTRYPOINT } from "../plugin-layout.ts";
import type { PluginTestDiagnostic } from "./diagnostic.ts";
import {
  checkAuthoredFixtures,
  checkPlainFixtures,
  type FixtureFolder,
  type SourceFixtureObservation,
} from "./fixture-checks.ts";
import { collectHitlRequirements, type HitlRequirement } from "./human-requirements.ts";
import { checkSources, isPathSafeSourceKey } from "./manifest-checks.ts";

export interface PluginTestOptions {
  readonly pluginPath: string;
  readonly requireBuild?: boolean;
  /** The folder with the recordings. If absent, it is `tests/fixtures` in the plugin's folder. */
  readonly fixtureDir?: string;
}

export interface PluginTestRun {
  /** False if any check has failed or given a warning. */
  readonly ok: boolean;
  readonly pluginId: string;
  readonly pluginPath: string;
  readonly testedAt: string;
  readonly diagnostics: readonly PluginTestDiagnostic[];
  readonly hitlRequirements: readonly HitlRequirement[];
  readonly sources: readonly SourceFixtureObservation[];
}

export const runPluginTests = Effect.fn("dcp.runPluginTests")(function* (
  options: PluginTestOptions,
) {
  const { pluginPath, requireBuild = true, fixtureDir } = options;
  const testedAt = yield* nowIso;
  const read = yield* Effect.either(readSourceManifest(pluginPath));
  if (read._tag === "Left") {
    const diagnostic: PluginTestDiagnostic = {
      checkId: "manifest.schema",
      status: "failed",
      message: "manifest.json is missing or does not match the DCP v2 schema.",
      details: { error: errorMessage(read.left) },
    };
    return {
      ok: false,
      pluginId: "unknown",
      pluginPath,
      testedAt,
      diagnostics: [diagnostic],
      hitlRequirements: [],
      sources: [],
    } satisfies PluginTestRun;
  }
  const manifest = read.right;
  const fixtures: FixtureFolder =
    fixtureDir === undefined
      ? { root: pluginPath, segments: ["tests", "fixtures"] }
      : { root: fixtureDir, segments: [] };
  const sources = manifest.sources.filter(({ sourceKey }) => isPathSafeSourceKey(sourceKey));
  const entrypoint = yield* checkEntrypoint(pluginPath);
  const build = yield* checkBuildOutput(pluginPath, requireBuild);
  const plain = yield* checkPlainFixtures(fixtures, sources);
  const authored = yield* checkAuthoredFixtures(pluginPath, fixtures, sources);
  const hitlRequirements = collectHitlRequirements(manifest);
  const diagnostics: PluginTestDiagnostic[] = [
    {
      checkId: "manifest.schema",
      status: "passed",
      message: "manifest.json matches DCP v2 schema.",
    },
    ...checkSources(manifest),
    ...entrypoint,
    build,
    ...plain.diagnostics,
    ...authored.diagnostics,
    describeRequirements(hitlRequirements),
  ];
  return {
    ok: diagnostics.every(({ status }) => status === "passed" || status === "skipped"),
    pluginId: manifest.pluginId,
    pluginPath,
    testedAt,
    diagnostics,
    hitlRequirements,
    sources: plain.observations.map(
      (observation) =>
        authored.observations.findLast(({ sourceKey }) => sourceKey === observation.sourceKey) ??
        observation,
    ),
  } satisfies PluginTestRun;
});

/** Searches the source entrypoint for the names that a plugin must export. Does not parse it. */
const checkEntrypoint = Effect.fnUntraced(function* (pluginPath: string) {
  const found = yield* Effect.forEach(SOURCE_ENTRYPOINTS, (name) =>
    Effect.map(findPluginPath(pluginPath, "src", name), (path) => ({ name, path })),
  );
  const entrypoint = found.find(({ path }) => path !== undefined);
  if (!entrypoint) {
    const checked = SOURCE_ENTRYPOINTS.map((name) => `src/${name}`).join(", ");
    const missing: PluginTestDiagnostic = {
      checkId: "source.entrypoint",
      status: "failed",
      message: `No plugin source entrypoint found. Checked: ${checked}.`,
    };
    return [missing];
  }
  const text = yield* readPluginTextFile(pluginPath, "src", entrypoint.name);
  const diagnostics: PluginTestDiagnostic[] = [
    {
      checkId: "source.entrypoint",
      status: "passed",
      message: `Found source entrypoint ${entrypoint.path}.`,
    },
  ];
  if (!text.includes("manifest")) {
    diagnostics.push({
      checkId: "source.exports.manifest",
      status: "warning",
      message: "Source entrypoint does not appear to export or reference manifest.",
    });
  }
  if (!text.includes("connectors")) {
    diagnostics.push({
      checkId: "source.exports.connectors",
      status: "warning",
      message: "Source entrypoint does not appear to export connectors.",
    });
  }
  return diagnostics;
});

function checkBuildOutput(
  pluginPath: string,
  requireBuild: boolean,
): Effect.Effect<PluginTestDiagnostic> {
  const checkId = "build.artifact";
  const outputFile = [pluginPath, ...ENTRYPOINT].join("/");
  return Effect.match(readPluginFile(pluginPath, ...ENTRYPOINT), {
    onSuccess: ({ length: bytes }) => ({
      checkId,
      status: "passed",
      message: "Built plugin artifact found.",
      details: { outputFile, bytes },
    }),
    onFailure: () => ({
      checkId,
      status: requireBuild ? "failed" : "warning",
      message:
        "Built plugin artifact was not found. Build the draft before installing or running live sample loads.",
      details: { outputFile },
    }),
  });
}

function describeRequirements(hitlRequirements: readonly HitlRequirement[]): PluginTestDiagnostic {
  const checkId = "hitl.requirements";
  return hitlRequirements.some(({ required }) => required)
    ? {
        checkId,
        status: "warning",
        message:
          "Live sample loads require human-provided secrets, environment variables, or OAuth connections.",
        details: { hitlRequirements },
      }
    : { checkId, status: "passed", message: "No human credentials are required." };
}
