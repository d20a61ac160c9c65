/** Checks the keys, schemas and documentation of the sources that a manifest declares. */
import { Schema } from "effect";
import { AuthoredSourceKey } from "../../authored/spec-fields.ts";
import type { DcpPluginManifest } from "../../contract/plugin-manifest.ts";
import type { DcpSourceDefinition } from "../../contract/source-definition.ts";
import type { PluginTestDiagnostic } from "./diagnostic.ts";

/** A source's key is part of file names, such as that of its recording. */
export const isPathSafeSourceKey: (sourceKey: string) => boolean = Schema.is(AuthoredSourceKey);

export function checkSources({ sources }: DcpPluginManifest): PluginTestDiagnostic[] {
  if (sources.length === 0) {
    return [
      {
        checkId: "sources.present",
        status: "failed",
        message:
          "The plugin defines no sources. A DCP plugin is a package and should expose one or more source definitions.",
      },
    ];
  }
  const seen = new Set<string>();
  return sources.flatMap((source) => {
    const isRepeated = seen.has(source.sourceKey);
    seen.add(source.sourceKey);
    return [...checkKey(source, isRepeated), ...checkDeclaredSchema(source)];
  });
}

function* checkKey(
  { sourceKey }: DcpSourceDefinition,
  isRepeated: boolean,
): Generator<PluginTestDiagnostic> {
  if (!isPathSafeSourceKey(sourceKey)) {
    yield {
      checkId: `sources.path.${sourceKey}`,
      status: "failed",
      message: `Source key "${sourceKey}" is not safe for source and fixture file paths.`,
    };
  }
  if (isRepeated) {
    yield {
      checkId: "sources.unique",
      status: "failed",
      message: `Duplicate sourceKey "${sourceKey}". Each source in a plugin must have a unique sourceKey.`,
    };
  }
}

function* checkDeclaredSchema({
  sourceKey,
  schemaStrategy,
  documentation,
}: DcpSourceDefinition): Generator<PluginTestDiagnostic> {
  if (schemaStrategy.type !== "declared") return;
  const { fields } = schemaStrategy.schema;
  if (fields.length === 0) {
    yield {
      checkId: "sources.schema.fields",
      status: "warning",
      message: `Source "${sourceKey}" declares an empty tabular schema.`,
    };
  }
  const isUndescribed = fields.some(({ description }) => !description?.trim());
  if (documentation?.mode === "declared_schema" && isUndescribed) {
    yield {
      checkId: "sources.documentation.fields",
      status: "failed",
      message: `Source "${sourceKey}" opts into declared-schema documentation but does not describe every field.`,
    };
  }
}
