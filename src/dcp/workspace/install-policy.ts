/**
 * Decides whether a draft can be installed on this machine. The permissions that it declares must
 * not exceed a fixed ceiling, and a passed validation must belong to exactly the build on disk. The
 * decision lists all reasons, so that an author sees them at once.
 */
import { Effect, Schema } from "effect";
import { errorMessage } from "../../base/error-cause.ts";
import type { DcpNetworkPermission } from "../contract/permissions.ts";
import type { DcpPluginManifest } from "../contract/plugin-manifest.ts";
import type { DcpValidationReport } from "../contract/validation-report.ts";
import {
  computeArtifactDigests,
  hasSameDigests,
  readBuildArtifactRecord,
} from "./build/artifact.ts";

export interface InstallPolicyReason {
  readonly code: string;
  readonly message: string;
}

export interface InstallPolicyDecision {
  readonly allowed: boolean;
  readonly reasons: readonly InstallPolicyReason[];
}

/** The policy refuses the installation. */
export class DcpPluginInstallPolicyError extends Schema.TaggedError<DcpPluginInstallPolicyError>()(
  "DcpPluginInstallPolicyError",
  {
    message: Schema.String,
    pluginId: Schema.String,
    reasons: Schema.Array(Schema.Struct({ code: Schema.String, message: Schema.String })),
  },
) {}

export const isDcpPluginInstallPolicyError = Schema.is(DcpPluginInstallPolicyError);

/** The plugin's folder could not be read, so there is no decision. */
export class DcpPluginInstallInspectionError extends Schema.TaggedError<DcpPluginInstallInspectionError>()(
  "DcpPluginInstallInspectionError",
  { message: Schema.String, pluginId: Schema.String, cause: Schema.Defect },
) {}

export const inspectInstallPolicy = Effect.fn("dcp.inspectInstallPolicy")(function* (options: {
  readonly pluginPath: string;
  readonly manifest: DcpPluginManifest;
  readonly report: DcpValidationReport | undefined;
}) {
  const { pluginPath, manifest, report } = options;
  if (!report) {
    const message = "A passing validation report is required before installation.";
    return decide([{ code: "ValidationMissing", message }]);
  }
  const reasons: InstallPolicyReason[] = [];
  if (report.status !== "passed") {
    reasons.push({
      code: "ValidationFailed",
      message: `Validation status is "${report.status}"; installation requires "passed".`,
    });
  }
  if (report.pluginId !== manifest.pluginId || report.pluginVersion !== manifest.pluginVersion) {
    reasons.push({
      code: "ValidationPluginMismatch",
      message: "Validation report plugin identity/version does not match manifest.json.",
    });
  }
  if (report.artifact) {
    const failure = (text: string) => (cause: unknown) =>
      new DcpPluginInstallInspectionError({
        message: `${text}: ${errorMessage(cause)}`,
        pluginId: manifest.pluginId,
        cause,
      });
    const current = yield* Effect.mapError(
      computeArtifactDigests(pluginPath),
      failure("Unable to inspect the current plugin artifact"),
    );
    const built = yield* Effect.mapError(
      readBuildArtifactRecord(pluginPath),
      failure("Unable to read build artifact metadata"),
    );
    if (!hasSameDigests(report.artifact, current)) {
      reasons.push({
        code: "ValidationArtifactStale",
        message: "Plugin source, manifest, or build output changed after validation.",
      });
    }
    if (!hasSameDigests(built, current)) {
      reasons.push({
        code: "BuildArtifactStale",
        message: "Plugin source or manifest changed after the last build.",
      });
    }
  } else {
    reasons.push({
      code: "ValidationArtifactMissing",
      message: "Validation report does not identify the validated build artifact.",
    });
  }
  return decide([...reasons, ...checkLocalInstallCeiling({ manifest, report }).reasons]);
});

/**
 * Compares the permissions that a plugin declares, and those that validation found in its sources,
 * with the ceiling. The plugin's trust tier and origin make no difference.
 */
export function checkLocalInstallCeiling(options: {
  readonly manifest: DcpPluginManifest;
  readonly report: Pick<DcpValidationReport, "permissions">;
}): InstallPolicyDecision {
  const { manifest, report } = options;
  return decide([
    ...networkReasons(manifest, report.permissions.networkHosts),
    ...secretReasons(manifest, report.permissions.secretScopes),
    ...otherReasons(manifest, report.permissions),
    ...sandboxReasons(manifest),
  ]);
}

function decide(reasons: readonly InstallPolicyReason[]): InstallPolicyDecision {
  return { allowed: reasons.length === 0, reasons };
}

function* networkReasons(
  { trust }: DcpPluginManifest,
  observedHosts: readonly string[],
): Generator<InstallPolicyReason> {
  const { network } = trust.permissions;
  if (network && network.level !== "deny" && isExcessive(network, trust.allowedNetworkHosts)) {
    yield {
      code: "ExcessiveNetworkPermission",
      message:
        "Network permissions must be explicit HTTPS-only hosts, block localhost/private IPs, and stay within trust.allowedNetworkHosts.",
    };
  }
  for (const host of observedHosts) {
    if (!network?.allowedHosts.includes(host) || !trust.allowedNetworkHosts.includes(host)) {
      yield {
        code: "UndeclaredNetworkHost",
        message: `Validation observed network host "${host}" outside the declared and approved host lists.`,
      };
    }
  }
}

function isExcessive(network: DcpNetworkPermission, approvedHosts: readonly string[]): boolean {
  return (
    network.level === "prompt" ||
    network.allowHttp ||
    !network.allowHttps ||
    !network.blockPrivateIps ||
    !network.blockLocalhost ||
    (network.allowedPorts ?? []).some((port) => port !== 443) ||
    network.allowedHosts.some(
      (host) => host.includes("*") || host === "localhost" || !approvedHosts.includes(host),
    )
  );
}

function* secretReasons(
  { trust }: DcpPluginManifest,
  observedSecrets: readonly string[],
): Generator<InstallPolicyReason> {
  const declared = new Set(trust.permissions.secrets);
  const approved = new Set(trust.allowedSecretScopes);
  for (const scope of declared) {
    if (!approved.has(scope)) {
      yield {
        code: "ExcessiveSecretPermission",
        message: `Secret scope "${scope}" is not included in trust.allowedSecretScopes.`,
      };
    }
  }
  for (const { key } of trust.secretBindings ?? []) {
    if (!declared.has(key) || !approved.has(key)) {
      yield {
        code: "ExcessiveSecretPermission",
        message: `Secret binding "${key}" is not declared and approved.`,
      };
    }
  }
  for (const scope of observedSecrets) {
    if (!declared.has(scope) || !approved.has(scope)) {
      yield {
        code: "UndeclaredSecretScope",
        message: `Validation observed secret scope "${scope}" outside the declared and approved scope lists.`,
      };
    }
  }
}

function* otherReasons(
  { trust }: DcpPluginManifest,
  observed: DcpValidationReport["permissions"],
): Generator<InstallPolicyReason> {
  const { filesystem, environment, subprocess, ipc } = trust.permissions;
  const isWanted = (permission: { readonly level: string } | undefined) =>
    permission !== undefined && permission.level !== "deny";
  if (isWanted(filesystem)) {
    yield {
      code: "ExcessiveFilesystemPermission",
      message: "Customer-local plugin installation does not approve filesystem access.",
    };
  }
  if (isWanted(environment)) {
    yield {
      code: "ExcessiveEnvironmentPermission",
      message:
        "Customer-local plugin installation does not approve environment access; use secret bindings.",
    };
  }
  if (isWanted(subprocess)) {
    yield {
      code: "ExcessiveSubprocessPermission",
      message: "Customer-local plugin installation does not approve subprocess access.",
    };
  }
  if (isWanted(ipc)) {
    yield {
      code: "ExcessiveIpcPermission",
      message: "Customer-local plugin installation does not approve IPC access.",
    };
  }
  if (observed.fileAccess) {
    yield {
      code: "UndeclaredFileAccess",
      message: "Validation reported filesystem access above the approved ceiling.",
    };
  }
  if (observed.processAccess) {
    yield {
      code: "UndeclaredProcessAccess",
      message: "Validation reported subprocess access above the approved ceiling.",
    };
  }
}

function* sandboxReasons({ trust, runner }: DcpPluginManifest): Generator<InstallPolicyReason> {
  if (!trust.sandboxRequired) {
    yield {
      code: "SandboxRequired",
      message: "Customer-local plugins must declare trust.sandboxRequired=true.",
    };
  }
  if (!runner.allowed.includes("desktop_sandbox")) {
    yield {
      code: "SandboxRunnerMissing",
      message: "Customer-local plugins must allow the desktop_sandbox runner.",
    };
  }
}
