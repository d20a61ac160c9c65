/** Creates a validation report in which all checks have passed. */
import type { DcpPluginManifest } from "../../contract/plugin-manifest.ts";
import type { DcpValidationReport } from "../../contract/validation-report.ts";
import type { ArtifactDigests } from "../build/artifact.ts";

export function passingReport(
  { pluginId, pluginVersion }: DcpPluginManifest,
  artifact?: ArtifactDigests,
): DcpValidationReport {
  return {
    reportId: "r1",
    pluginId,
    pluginVersion,
    validatedAt: "2026-05-02T00:00:00.000Z",
    status: "passed",
    checks: [
      { checkId: "build.freshness", name: "build.freshness", status: "passed", message: "Fresh." },
    ],
    schemaValidation: { manifestValid: true, inputSchemasValid: true, errors: [] },
    securityChecks: {
      secretLeakage: true,
      sandboxCompliance: true,
      networkHostsValid: true,
      issues: [],
    },
    permissions: { networkHosts: [], secretScopes: [], fileAccess: false, processAccess: false },
    ...(artifact && { artifact }),
  };
}
