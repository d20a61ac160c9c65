/**
 * Validates a plugin's folder, and creates a report with all results. A plugin can only be
 * installed with a report that was made for exactly its build.
 */
import { Effect } from "effect";
import { errorMessage } from "../../../base/error-cause.ts";
import { sha256Hex } from "../../../base/hashing.ts";
import type { DcpPluginManifest } from "../../contract/plugin-manifest.ts";
import type { DcpValidationReport } from "../../contract/validation-report.ts";
import {
  type ArtifactDigests,
  computeArtifactDigests,
  hasSameDigests,
  readBuildArtifactRecord,
  readPluginSources,
  readSourceManifest,
} from "../build/artifact.ts";
import { checkLocalInstallCeiling } from "../install-policy.ts";
import { canonicalPluginRoot, orIfMissing, readPluginTextFile } from "../plugin-files.ts";
import { ENTRYPOINT, ENTRYPOINT_PATH } from "../plugin-layout.ts";
import { holdsCredentials, reportCredentialLeaks } from "./credential-scan.ts";
import type { PluginTestDiagnostic } from "./diagnostic.ts";
import { type PluginTestOptions, runPluginTests } from "./offline-checks.ts";
import {
  joinPermissions,
  type ObservedPluginPermissions,
  observePermissions,
} from "./source-scan.ts";

/**
 * Fails if the manifest is invalid, or if a file cannot be read, as when it is a symlink. All other
 * problems are in the report.
 */
export const validatePluginDirectory = Effect.fn("dcp.validatePluginDirectory")(function* (
  options: PluginTestOptions,
) {
  // The resolved path replaces the one in `options`, so the test run, the scan and the digests
  // below all work on the same folder.
  const pluginPath = yield* canonicalPluginRoot(options.pluginPath);
  const manifest = yield* readSourceManifest(pluginPath);
  const testRun = yield* runPluginTests({ ...options, pluginPath });
  // The source hash comes from the same reading as the scan, and goes on to the freshness check.
  // The digests therefore describe the very text that was searched for credentials and
  // permissions.
  const { sourceSha256, leakingFiles, permissions } = yield* scanPlugin(pluginPath);
  // A build is required unless the caller passes `requireBuild: false`. An undefined value counts
  // as true.
  const freshness = yield* checkBuildFreshness(
    pluginPath,
    sourceSha256,
    options.requireBuild ?? true,
  );
  // The order of these diagnostics becomes the order of `checks` in the report, and so affects the
  // report's id. Keep it stable.
  const report = buildValidationReport({
    manifest,
    testedAt: testRun.testedAt,
    diagnostics: [
      ...testRun.diagnostics,
      freshness.diagnostic,
      reportCredentialLeaks(leakingFiles),
      ...checkPolicy(manifest, permissions),
    ],
    permissions,
    artifact: freshness.artifact,
  });
  // `ok` is false as soon as one diagnostic has failed. Warnings and skipped checks leave it true.
  return { ok: report.status === "passed", report, testRun };
});

/**
 * Searches the files for credentials and for the permissions that they use. Reads each file once.
 */
const scanPlugin = Effect.fnUntraced(function* (pluginPath: string) {
  const leakingFiles: string[] = [];
  const observed: ObservedPluginPermissions[] = [];
  // Collects findings as a side effect, so that one callback can serve the manifest, the sources
  // and the built entry point. Text outside `src/` is searched for credentials but adds no
  // permissions: `manifest.json` declares permissions, and must not count as using them.
  const look = (path: string, text: string) => {
    if (holdsCredentials(text)) leakingFiles.push(path);
    if (path.startsWith("src/")) observed.push(observePermissions(text));
  };
  look("manifest.json", yield* readPluginTextFile(pluginPath, "manifest.json"));
  const sourceSha256 = yield* readPluginSources(pluginPath, look);
  // A missing entry point counts as empty text, because a plugin without a build must still get a
  // report. Whether the build is missing is for the freshness check to say.
  const module = yield* orIfMissing("")(readPluginTextFile(pluginPath, ...ENTRYPOINT));
  look(ENTRYPOINT_PATH, module);
  return { sourceSha256, leakingFiles, permissions: joinPermissions(observed) };
});

/** Returns the build's digests only if nothing has changed since the build. */
function checkBuildFreshness(pluginPath: string, sourceSha256: string, requireBuild: boolean) {
  const checkId = "build.freshness";
  // Reads the record of the last build and computes the digests of the present files side by side.
  // If either fails, the whole effect fails, and the comparison is never reached.
  const digests = Effect.all(
    {
      built: readBuildArtifactRecord(pluginPath),
      current: computeArtifactDigests(pluginPath, sourceSha256),
    },
    { concurrency: "unbounded" },
  );
  // Both outcomes become a diagnostic, so a missing or unreadable build cannot make the validation
  // itself fail. It ends up as an entry in the report.
  return Effect.match(digests, {
    // This result has no `artifact`, even when it is only a warning. With `requireBuild` false,
    // the report can still have the status "passed", but it names no build that could be
    // installed.
    onFailure: (error): BuildFreshness => ({
      diagnostic: {
        checkId,
        status: requireBuild ? "failed" : "warning",
        message: requireBuild
          ? "Build metadata is missing or unreadable. Rebuild before validating."
          : "Build metadata is missing; this no-build test report cannot authorize installation.",
        details: { error: errorMessage(error) },
      },
    }),
    onSuccess: ({ built, current }): BuildFreshness => {
      const { artifactVersion } = current;
      const details = { artifactVersion };
      // Changed files fail the check even if no build is required, since `requireBuild` matters
      // only where the digests could not be obtained.
      if (!hasSameDigests(built, current)) {
        const message =
          "Plugin source or manifest changed after the last build. Rebuild before validating.";
        return { diagnostic: { checkId, status: "failed", message, details } };
      }
      const message = `Validated build artifact ${artifactVersion}.`;
      // The one place where `artifact` is set. The digests are those of the present files, which
      // were just found to equal the recorded ones.
      return { diagnostic: { checkId, status: "passed", message, details }, artifact: current };
    },
  });
}

/**
 * Carries the outcome of the freshness check in two parts: the diagnostic for the list of checks,
 * and the digests for the report. `artifact` is present only together with a passed diagnostic.
 */
interface BuildFreshness {
  readonly diagnostic: PluginTestDiagnostic;
  readonly artifact?: ArtifactDigests;
}

/**
 * Compares the manifest and the permissions found in the sources with what a local install may
 * have. Gives one passed diagnostic, or a failed one for each reason, so that two reasons appear
 * as two checks with their own ids.
 */
function checkPolicy(
  manifest: DcpPluginManifest,
  permissions: ObservedPluginPermissions,
): PluginTestDiagnostic[] {
  // The report does not exist yet, as this result is part of it, so the permissions are passed in
  // a small object of the same shape.
  const { allowed, reasons } = checkLocalInstallCeiling({ manifest, report: { permissions } });
  if (allowed) {
    const message = "Declared trust and permissions are within the local install ceiling.";
    return [{ checkId: "install.policy", status: "passed", message }];
  }
  return reasons.map(({ code, message }) => ({
    checkId: `install.policy.${code}`,
    status: "failed",
    message,
    details: { code },
  }));
}

/**
 * Derives the whole report from its arguments and reads neither files nor the clock, so equal
 * findings give an equal id. The counts in `testResults` need not add up, because warnings have no
 * count of their own: five passed, one warning and one failed give a total of 7, with 5 passed, 1
 * failed and 0 skipped.
 */
export function buildValidationReport(findings: {
  readonly manifest: DcpPluginManifest;
  readonly testedAt: string;
  readonly diagnostics: readonly PluginTestDiagnostic[];
  readonly permissions: ObservedPluginPermissions;
  readonly artifact?: ArtifactDigests | undefined;
}): DcpValidationReport {
  const { manifest, testedAt, diagnostics, permissions, artifact } = findings;
  const withStatus = (status: PluginTestDiagnostic["status"]) =>
    diagnostics.filter((diagnostic) => diagnostic.status === status);
  const failed = withStatus("failed");
  // Tells whether a failed check has a matching id. The flags built on it stay true after a
  // warning. `networkHostsValid` is stricter: it looks at diagnostics of every status, so a mere
  // warning about an undeclared host makes it false while the report can still pass.
  const hasFailed = (isMeant: (checkId: string) => boolean) =>
    failed.some(({ checkId }) => isMeant(checkId));
  // The report's id is a digest of its JSON text, so the order of these fields must not change.
  const report: Omit<DcpValidationReport, "reportId"> = {
    pluginId: manifest.pluginId,
    pluginVersion: manifest.pluginVersion,
    validatedAt: testedAt,
    status: failed.length > 0 ? "failed" : "passed",
    checks: diagnostics.map(({ checkId, status, message, details }) => ({
      checkId,
      name: checkId,
      status,
      message,
      ...(details === undefined ? {} : { details }),
    })),
    schemaValidation: {
      manifestValid: !hasFailed((checkId) => checkId === "manifest.schema"),
      inputSchemasValid: !hasFailed((checkId) => checkId.startsWith("sources.")),
      errors: failed.map(({ checkId, message }) => ({ path: checkId, message })),
    },
    testResults: {
      totalTests: diagnostics.length,
      passed: withStatus("passed").length,
      failed: failed.length,
      skipped: withStatus("skipped").length,
    },
    securityChecks: {
      secretLeakage: !hasFailed((checkId) => checkId === "security.secret-leakage"),
      sandboxCompliance:
        manifest.trust.sandboxRequired && manifest.runner.allowed.includes("desktop_sandbox"),
      networkHostsValid: !diagnostics.some(({ checkId }) =>
        checkId.endsWith("UndeclaredNetworkHost"),
      ),
      issues: diagnostics
        .filter(({ checkId, status }) => checkId.startsWith("security.") && status !== "passed")
        .map(({ status, message }) => ({
          severity: status === "failed" ? "error" : "warning",
          message,
        })),
    },
    permissions,
    ...(artifact && { artifact }),
  };
  // The id covers every other field, including the time of the test and the digests of the build.
  // To check an id, take `reportId` out again and hash the remaining fields in the same order.
  return { reportId: sha256Hex(JSON.stringify(report)), ...report };
}
