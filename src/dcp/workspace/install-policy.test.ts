import { describe, expect, it } from "@effect/vitest";
import { Effect } from "effect";
import type { DcpNetworkPermission } from "../contract/permissions.ts";
import type { DcpPluginTrust } from "../contract/plugin-manifest.ts";
import type { DcpValidationReport } from "../contract/validation-report.ts";
import { computeArtifactDigests } from "./build/artifact.ts";
import { buildPluginArtifact } from "./build/build-plugin.ts";
import { checkLocalInstallCeiling, inspectInstallPolicy } from "./install-policy.ts";
import { sampleManifest, writeFiles, writeSamplePlugin } from "./testing/sample-plugin.ts";
import { passingReport } from "./testing/sample-report.ts";
import { tempFolder } from "./testing/temp-folder.ts";

const network: DcpNetworkPermission = {
  level: "allow",
  allowedHosts: ["api.example"],
  allowHttps: true,
  allowHttp: false,
  blockPrivateIps: true,
  blockLocalhost: true,
};
const approved = { allowedNetworkHosts: ["api.example"], allowedSecretScopes: ["KEY"] };
const binding = {
  key: "KEY",
  label: "Key",
  scopes: [],
  provider: "desktop_secure_storage",
  visibility: "desktop_local_only",
  valuePolicy: "runtime_injection",
  required: true,
} as const;

type Observed = Partial<DcpValidationReport["permissions"]>;

/**
 * Returns the reasons against installing the sample plugin with this trust, if validation has
 * observed these permissions.
 */
function reasonsFor(trust: Partial<DcpPluginTrust>, observed: Observed = {}): string[] {
  const manifest = { ...sampleManifest, trust: { ...sampleManifest.trust, ...trust } };
  const report = passingReport(manifest);
  const permissions = { ...report.permissions, ...observed };
  const { allowed, reasons } = checkLocalInstallCeiling({ manifest, report: { permissions } });
  expect(allowed).toBe(reasons.length === 0);
  return reasons.map(({ code, message }) => `${code}: ${message}`);
}

describe("checkLocalInstallCeiling", () => {
  it.each<[string, Partial<DcpNetworkPermission>, boolean]>([
    ["named hosts over HTTPS", {}, true],
    ["port 443", { allowedPorts: [443] }, true],
    ["another port", { allowedPorts: [443, 8443] }, false],
    ["a question to the user", { level: "prompt" }, false],
    ["plain HTTP", { allowHttp: true }, false],
    ["no HTTPS", { allowHttps: false }, false],
    ["private addresses", { blockPrivateIps: false }, false],
    ["this machine", { blockLocalhost: false }, false],
    ["a pattern of hosts", { allowedHosts: ["*.example"] }, false],
    ["a host that is not approved", { allowedHosts: ["other.example"] }, false],
    ["plain HTTP that is denied anyway", { level: "deny", allowHttp: true }, true],
  ])("decides whether a plugin can have a network permission with %s", (_, change, isAllowed) => {
    const reasons = reasonsFor({
      ...approved,
      allowedNetworkHosts: ["api.example", "*.example"],
      permissions: { network: { ...network, ...change }, secrets: [] },
    });
    expect(reasons).toEqual(
      isAllowed
        ? []
        : [
            "ExcessiveNetworkPermission: Network permissions must be explicit HTTPS-only hosts, block localhost/private IPs, and stay within trust.allowedNetworkHosts.",
          ],
    );
  });

  it("lists all reasons against a plugin, in a fixed order", () => {
    const any = { level: "prompt" } as const;
    const reasons = reasonsFor(
      {
        ...approved,
        sandboxRequired: false,
        secretBindings: [binding, { ...binding, key: "UNLISTED" }],
        permissions: {
          network: { ...network, level: "deny" },
          secrets: ["KEY", "OTHER"],
          filesystem: { level: "deny" } as any,
          environment: { ...any, allowedVars: [], denyVars: [] },
          subprocess: { ...any, allowedCommands: [], allowShell: false },
          ipc: { ...any, allowedChannels: [] },
        },
      },
      {
        networkHosts: ["api.example", "cdn.example"],
        secretScopes: ["KEY", "LATE"],
        fileAccess: true,
        processAccess: true,
      },
    );
    expect(reasons).toEqual([
      'UndeclaredNetworkHost: Validation observed network host "cdn.example" outside the declared and approved host lists.',
      'ExcessiveSecretPermission: Secret scope "OTHER" is not included in trust.allowedSecretScopes.',
      'ExcessiveSecretPermission: Secret binding "UNLISTED" is not declared and approved.',
      'UndeclaredSecretScope: Validation observed secret scope "LATE" outside the declared and approved scope lists.',
      "ExcessiveEnvironmentPermission: Customer-local plugin installation does not approve environment access; use secret bindings.",
      "ExcessiveSubprocessPermission: Customer-local plugin installation does not approve subprocess access.",
      "ExcessiveIpcPermission: Customer-local plugin installation does not approve IPC access.",
      "UndeclaredFileAccess: Validation reported filesystem access above the approved ceiling.",
      "UndeclaredProcessAccess: Validation reported subprocess access above the approved ceiling.",
      "SandboxRequired: Customer-local plugins must declare trust.sandboxRequired=true.",
    ]);
  });
});

describe("inspectInstallPolicy", () => {
  const inspect = Effect.fnUntraced(function* (
    pluginPath: string,
    report: DcpValidationReport | undefined,
  ) {
    const manifest = { ...sampleManifest, runner: { ...sampleManifest.runner, allowed: [] } };
    const { reasons } = yield* inspectInstallPolicy({ pluginPath, manifest, report });
    return reasons.map(({ code }) => code);
  });

  it.scopedLive("refuses every build except the one that was validated", () =>
    Effect.gen(function* () {
      const pluginPath = yield* tempFolder;
      yield* writeSamplePlugin(pluginPath);
      yield* buildPluginArtifact({ pluginPath });
      const report = passingReport(sampleManifest, yield* computeArtifactDigests(pluginPath));
      expect(yield* inspect(pluginPath, undefined)).toEqual(["ValidationMissing"]);
      expect(yield* inspect(pluginPath, report)).toEqual(["SandboxRunnerMissing"]);
      const { artifact: _, ...unnamed } = report;
      const other = { ...unnamed, status: "failed", pluginVersion: "2.0.0" } as const;
      expect(yield* inspect(pluginPath, other)).toEqual([
        "ValidationFailed",
        "ValidationPluginMismatch",
        "ValidationArtifactMissing",
        "SandboxRunnerMissing",
      ]);
      for (const path of ["src/new.ts", "manifest.json", "build/dist/index.mjs"]) {
        yield* writeSamplePlugin(pluginPath);
        yield* buildPluginArtifact({ pluginPath });
        yield* writeFiles(pluginPath, { [path]: "changed" });
        expect(yield* inspect(pluginPath, report), `after a change of ${path}`).toEqual([
          "ValidationArtifactStale",
          "BuildArtifactStale",
          "SandboxRunnerMissing",
        ]);
      }
    }),
  );

  it.scopedLive("fails without a decision if the plugin was not built", () =>
    Effect.gen(function* () {
      const pluginPath = yield* tempFolder;
      yield* writeSamplePlugin(pluginPath);
      const digest = "0".repeat(64);
      const report = passingReport(sampleManifest, {
        artifactVersion: digest,
        manifestSha256: digest,
        sourceSha256: digest,
        entrypointSha256: digest,
      });
      const error = yield* Effect.flip(inspect(pluginPath, report));
      expect(error._tag).toBe("DcpPluginInstallInspectionError");
      expect(error.message).toMatch(/^Unable to inspect the current plugin artifact: Failed to /);
    }),
  );
});
