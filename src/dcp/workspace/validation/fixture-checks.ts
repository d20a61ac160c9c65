/**
 * Checks the recorded sample data of a plugin's sources. A source that is described as data, not
 * written as code, is also run with its recorded responses.
 */
import { join } from "node:path";
import { Effect, Schema } from "effect";
import { errorMessage } from "../../../base/error-cause.ts";
import { isPlainRecord } from "../../../base/untyped-values.ts";
import { runAuthoredSourceFixture } from "../../authored/authored-fixture.ts";
import type { FixtureCheck } from "../../authored/fixture-check.ts";
import { DcpKnownSqlFixture, runKnownSqlFixture } from "../../authored/known-sql-fixture.ts";
import { decodeKnownSqlSourceSpec } from "../../authored/known-sql-spec.ts";
import type { DcpSourceDefinition, DcpTabularSchema } from "../../contract/source-definition.ts";
import { findPluginPath, readPluginTextFile } from "../plugin-files.ts";
import type { PluginTestDiagnostic } from "./diagnostic.ts";

const SAMPLE_ROWS = 5;

export interface SourceFixtureObservation {
  readonly sourceKey: string;
  readonly label: string;
  readonly fixturePath?: string;
  readonly rowCount?: number;
  readonly sampleRows?: readonly unknown[];
  readonly observedFields?: readonly string[];
  /** Empty unless the source declares its schema. */
  readonly declaredFields: readonly string[];
}

/** The folder with the recordings. Symlinks are refused in `segments`, its path below `root`. */
export interface FixtureFolder {
  readonly root: string;
  readonly segments: readonly string[];
}

export interface FixtureFindings {
  readonly diagnostics: readonly PluginTestDiagnostic[];
  readonly observations: readonly SourceFixtureObservation[];
}

/**
 * Checks the rows that are recorded in `<sourceKey>.json`. If one file cannot be read, a single
 * failed check replaces the results of all sources.
 */
export function checkPlainFixtures(
  folder: FixtureFolder,
  sources: readonly DcpSourceDefinition[],
): Effect.Effect<FixtureFindings> {
  const observe = Effect.forEach(sources, (source) => observePlainFixture(folder, source), {
    concurrency: "unbounded",
  });
  return Effect.match(observe, {
    onSuccess: (observations) => ({
      observations,
      diagnostics: observations.map(describePlainFixture),
    }),
    onFailure: (error) => ({
      observations: [],
      diagnostics: [
        {
          checkId: "fixtures.path-security",
          status: "failed",
          message:
            "Fixture paths must remain inside the canonical fixture directory and may not contain symbolic links.",
          details: { error: errorMessage(error) },
        },
      ],
    }),
  });
}

const observePlainFixture = Effect.fnUntraced(function* (
  { root, segments }: FixtureFolder,
  source: DcpSourceDefinition,
) {
  const file = [...segments, `${source.sourceKey}.json`];
  const fixturePath = yield* findPluginPath(root, ...file);
  if (fixturePath === undefined) return observationOf(source);
  const text = yield* readPluginTextFile(root, ...file);
  const recorded = yield* Schema.decodeUnknown(Schema.parseJson())(text);
  const rows = rowsOf(recorded);
  const fields = new Set(rows.filter(isPlainRecord).flatMap((row) => Object.keys(row)));
  return observationOf(source, { fixturePath, rows, observedFields: [...fields] });
});

function rowsOf(recorded: unknown): readonly unknown[] {
  const rows = isPlainRecord(recorded) ? recorded["rows"] : recorded;
  return Array.isArray(rows) ? rows : [];
}

function describePlainFixture(observation: SourceFixtureObservation): PluginTestDiagnostic {
  const { sourceKey, rowCount, observedFields = [], declaredFields } = observation;
  const checkId = `fixtures.${sourceKey}`;
  if (rowCount === undefined) {
    return {
      checkId,
      status: "skipped",
      message: `No fixture found for source "${sourceKey}". Expected tests/fixtures/${sourceKey}.json.`,
    };
  }
  const missing = declaredFields.filter((field) => !observedFields.includes(field));
  return missing.length > 0
    ? {
        checkId,
        status: "warning",
        message: `Fixture for source "${sourceKey}" is missing declared fields: ${missing.join(", ")}.`,
        details: { missing },
      }
    : {
        checkId,
        status: "passed",
        message: `Fixture for source "${sourceKey}" loaded ${rowCount} rows.`,
      };
}

/** One of the formats in which a source can be described as data. */
interface AuthoredKind {
  readonly folder: string;
  readonly ending: string;
  readonly names: { readonly source: string; readonly fixture: string };
  readonly run: (
    source: unknown,
    fixture: unknown,
  ) => Promise<{
    readonly diagnostics: readonly FixtureCheck[];
    readonly rows: readonly unknown[];
    readonly schema: DcpTabularSchema | undefined;
  }>;
}

const AUTHORED_KINDS: readonly AuthoredKind[] = [
  {
    folder: "authored-sources",
    ending: "authored",
    names: { source: "Authored source", fixture: "Authored fixture" },
    run: async (source, fixture) => {
      const result = await runAuthoredSourceFixture({ source, fixture });
      return { ...result, schema: result.inferredSchema };
    },
  },
  {
    folder: "authored-sql-sources",
    ending: "authored-sql",
    names: { source: "Known-SQL source", fixture: "Known-SQL fixture" },
    run: (source, fixture) =>
      runKnownSqlFixture({
        source: decodeKnownSqlSourceSpec(source),
        fixture: Schema.decodeUnknownSync(DcpKnownSqlFixture)(fixture),
      }),
  },
];

/**
 * Runs all sources that are described as data with their recorded responses. If a recording is
 * broken, only the checks of its own source fail.
 */
export function checkAuthoredFixtures(
  pluginPath: string,
  folder: FixtureFolder,
  sources: readonly DcpSourceDefinition[],
): Effect.Effect<FixtureFindings> {
  const checks = AUTHORED_KINDS.map((kind) =>
    Effect.forEach(sources, (source) => checkAuthoredSource(kind, pluginPath, folder, source), {
      concurrency: "unbounded",
    }),
  );
  return Effect.map(Effect.all(checks), (results) => ({
    diagnostics: results.flat().flatMap(({ diagnostics }) => diagnostics),
    observations: results.flat().flatMap(({ observations }) => observations),
  }));
}

function checkAuthoredSource(
  { folder, ending, names, run }: AuthoredKind,
  pluginPath: string,
  fixtures: FixtureFolder,
  source: DcpSourceDefinition,
): Effect.Effect<FixtureFindings> {
  const { sourceKey } = source;
  const specFile = ["src", folder, `${sourceKey}.json`];
  const fixtureFile = [...fixtures.segments, `${sourceKey}.${ending}.json`];
  const failure = (message: string, details?: unknown): FixtureFindings => ({
    diagnostics: [
      {
        checkId: `${ending}.fixture.${sourceKey}`,
        status: "failed",
        message,
        ...(details === undefined ? {} : { details }),
      },
    ],
    observations: [],
  });
  return Effect.gen(function* () {
    if ((yield* findPluginPath(pluginPath, ...specFile)) === undefined) {
      return { diagnostics: [], observations: [] };
    }
    const fixturePath = yield* findPluginPath(fixtures.root, ...fixtureFile);
    if (fixturePath === undefined) {
      const expected = join(fixtures.root, ...fixtureFile);
      return failure(`${names.source} "${sourceKey}" requires deterministic fixture ${expected}.`);
    }
    const spec = yield* readPluginTextFile(pluginPath, ...specFile);
    const fixture = yield* readPluginTextFile(fixtures.root, ...fixtureFile);
    const { diagnostics, rows, schema } = yield* Effect.tryPromise({
      try: () => run(JSON.parse(spec), JSON.parse(fixture)),
      catch: errorMessage,
    });
    const observedFields = schema?.fields.map(({ name }) => name);
    const observation = observationOf(source, { fixturePath, rows, observedFields });
    return { diagnostics, observations: [observation] };
  }).pipe(
    Effect.catchAll((error) =>
      Effect.succeed(
        failure(`${names.fixture} could not be decoded or executed for source "${sourceKey}".`, {
          error: errorMessage(error),
        }),
      ),
    ),
  );
}

function observationOf(
  { sourceKey, label, schemaStrategy }: DcpSourceDefinition,
  fixture?: {
    readonly fixturePath: string;
    readonly rows: readonly unknown[];
    readonly observedFields: readonly string[] | undefined;
  },
): SourceFixtureObservation {
  const declared = schemaStrategy.type === "declared" ? schemaStrategy.schema.fields : [];
  const declaredFields = declared.map(({ name }) => name);
  if (!fixture) return { sourceKey, label, declaredFields };
  const { fixturePath, rows, observedFields } = fixture;
  return {
    sourceKey,
    label,
    fixturePath,
    rowCount: rows.length,
    sampleRows: rows.slice(0, SAMPLE_ROWS),
    ...(observedFields && { observedFields: observedFields.toSorted() }),
    declaredFields,
  };
}
