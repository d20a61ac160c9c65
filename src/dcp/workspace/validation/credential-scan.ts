/** Looks for credentials that must not travel with a plugin, in its sources, recordings and build output. */
import { Effect } from "effect";
import { ENTRYPOINT } from "../plugin-layout.ts";
import { listPluginFiles, readPluginTextFile } from "../plugin-files.ts";
import type { PluginTestDiagnostic } from "./diagnostic.ts";

const CREDENTIALS = [
  /-----BEGIN (?:RSA |EC |OPENSSH )?PRIVATE KEY-----/,
  /\bAKIA[A-Z0-9]{16}\b/,
  /\b(?:ghp|github_pat)_[A-Za-z0-9_]{20,}\b/,
  /\bsk_(?:live|test)_[A-Za-z0-9]{16,}\b/,
  /\bxox[baprs]-[A-Za-z0-9-]{16,}\b/,
];

const SCANNED = [["manifest.json"], ["src"], ["tests", "fixtures"], ENTRYPOINT];

export const scanForCredentialLeaks = Effect.fn("dcp.scanForCredentialLeaks")(function* (
  pluginPath: string,
) {
  const checkId = "security.secret-leakage";
  const listed = yield* Effect.forEach(SCANNED, (segments) =>
    listPluginFiles(pluginPath, segments, { optional: true }),
  );
  const files: string[] = [];
  for (const { relativeSegments } of listed.flat()) {
    const text = yield* readPluginTextFile(pluginPath, ...relativeSegments);
    if (CREDENTIALS.some((pattern) => pattern.test(text))) files.push(relativeSegments.join("/"));
  }
  const diagnostic: PluginTestDiagnostic =
    files.length === 0
      ? {
          checkId,
          status: "passed",
          message: "No known credential patterns were found in generated artifacts.",
        }
      : {
          checkId,
          status: "failed",
          message: `Potential credentials found in: ${files.join(", ")}.`,
          details: { files },
        };
  return diagnostic;
});
