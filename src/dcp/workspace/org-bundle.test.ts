import { describe, expect, it } from "vitest";
import type { OrgPluginBundleEnvelope } from "../contract/org-plugin-bundle.ts";
import { verifyOrgPluginBundle } from "./org-bundle.ts";
import { sampleBundle } from "./testing/sample-bundle.ts";
import { sampleManifest } from "./testing/sample-plugin.ts";

type Draft<T> = { -readonly [K in keyof T]: Draft<T[K]> };

/** Returns a valid bundle that was changed after its digests were computed. */
function tampered(change: (bundle: Draft<OrgPluginBundleEnvelope>) => void): unknown {
  const bundle = structuredClone(sampleBundle()) as Draft<OrgPluginBundleEnvelope>;
  change(bundle);
  return bundle;
}

describe("verifyOrgPluginBundle", () => {
  it("returns a valid bundle as it is", () => {
    const bundle = sampleBundle({ manifest: { pluginVersion: "1.2.0-beta.1+build.7" } });
    expect(verifyOrgPluginBundle(JSON.parse(JSON.stringify(bundle)))).toEqual(bundle);
  });

  it.each<[string, unknown]>([
    ["Plugin bundle schema is invalid: ", {}],
    [
      "Plugin bundle contains an unexpected file set: build/dist/index.mjs, extra, manifest.json, plugin.json, validation/current/report.json.",
      sampleBundle({ files: { extra: "x" } }),
    ],
    [
      "Plugin bundle contains an unexpected file set: build/dist/index.mjs, manifest.json, manifest.json, validation/current/report.json.",
      tampered(({ files }) => (files[3]!.path = "manifest.json")),
    ],
    [
      "Bundle file build/dist/index.mjs has an invalid size.",
      tampered(({ files }) => (files[1]!.sizeBytes += 1)),
    ],
    [
      "Bundle file build/dist/index.mjs failed SHA-256 verification.",
      tampered(({ files }) => (files[1]!.contentBase64 = `A${files[1]!.contentBase64.slice(1)}`)),
    ],
    [
      "Plugin bundle exceeds the 10485760-byte limit.",
      sampleBundle({ module: "x".repeat(10_485_760) }),
    ],
    [
      "Plugin bundle metadata digest or size is invalid.",
      tampered(({ metadata }) => (metadata.provenance.bundle.sizeBytes += 1)),
    ],
    [
      "Plugin bundle file provenance does not match its files.",
      tampered(({ metadata }) => metadata.files.reverse()),
    ],
    [
      "Plugin ID is unsafe for cross-desktop distribution: tickets-.",
      sampleBundle({ manifest: { pluginId: "tickets-" } }),
    ],
    [
      "Plugin version is not a valid semantic version: 1.0.",
      sampleBundle({ manifest: { pluginVersion: "1.0" } }),
    ],
    [
      "Plugin bundle identities or versions do not match.",
      tampered(({ metadata }) => (metadata.provenance.version = "2.0.0")),
    ],
    [
      "Plugin bundle is not a published, validated version.",
      sampleBundle({ manifest: { lifecycleStatus: "deprecated" } }),
    ],
    [
      "Plugin bundle metadata files do not match the verified envelope.",
      tampered(({ manifest }) => (manifest.label = "Other")),
    ],
    ["Plugin bundle metadata file is invalid: ", sampleBundle({ files: { "plugin.json": "{}" } })],
    [
      "Plugin trust tier or origin does not match its provenance.",
      sampleBundle({ manifest: { trust: sampleManifest.trust } }),
    ],
    [
      "Plugin permissions exceed the cross-desktop installation ceiling: Customer-local plugins must declare trust.sandboxRequired=true.",
      sampleBundle({
        manifest: {
          trust: { ...sampleManifest.trust, tier: "org_admin_trusted", sandboxRequired: false },
        },
      }),
    ],
    [
      "Plugin entrypoint provenance verification failed.",
      sampleBundle({ files: { "build/dist/index.mjs": "other()" } }),
    ],
    [
      "Plugin validation report provenance verification failed.",
      tampered(({ metadata }) => (metadata.provenance.validationReportSha256 = "0")),
    ],
  ])("refuses an invalid bundle: %s", (message, bundle) => {
    expect(() => verifyOrgPluginBundle(bundle)).toThrow(message);
  });
});
