import { Schema } from "effect";
import { describe, expect, it } from "vitest";
import type { DcpPluginManifest } from "../contract/plugin-manifest.ts";
import { DcpUpdatePreview } from "../contract/update-preview.ts";
import { sampleManifest } from "./testing/sample-plugin.ts";
import { passingReport } from "./testing/sample-report.ts";
import { buildUpdatePreview, type UpdatePreviewInput } from "./update-preview.ts";

const [source] = sampleManifest.sources;
const binding = {
  key: "KEY",
  label: "Key",
  scopes: [],
  provider: "local_environment",
  visibility: "cloud_user",
  valuePolicy: "handle_only",
  required: true,
} as const;
const installed: DcpPluginManifest = {
  ...sampleManifest,
  sources: [source!, { ...source!, sourceKey: "closed" }],
  trust: {
    ...sampleManifest.trust,
    tier: "org_admin_trusted",
    permissions: { secrets: ["KEY"] },
    allowedSecretScopes: ["KEY"],
    allowedNetworkHosts: ["b.example", "a.example"],
    secretBindings: [binding],
  },
};

function preview(to: Partial<DcpPluginManifest>, input: Partial<UpdatePreviewInput> = {}) {
  const candidate = { ...installed, pluginVersion: "1.1.0", ...to };
  return buildUpdatePreview({
    from: installed,
    to: candidate,
    validation: passingReport(candidate),
    comparedAt: "2026-05-03T00:00:00.000Z",
    candidateSha256: "c",
    provenanceVerified: true,
    ...input,
  });
}

const trustWith = (trust: Partial<DcpPluginManifest["trust"]>) => ({
  trust: { ...installed.trust, ...trust },
});

describe("buildUpdatePreview", () => {
  it("lists the changes of a plugin's sources, and which of them are breaking", () => {
    const { schemaDiff, requiresConfirmation } = preview({
      label: "Renamed",
      sources: [
        { ...source!, label: "All", schemaStrategy: { type: "inferred" } },
        { ...source!, sourceKey: "new" },
      ],
    });
    expect(schemaDiff.manifestChanges.modified).toEqual([
      { path: "label", from: "Tickets", to: "Renamed" },
    ]);
    const strategy = {
      field: "schemaStrategy",
      from: { type: "dynamic" },
      to: { type: "inferred" },
    };
    expect(schemaDiff.sourceChanges).toEqual({
      added: ["new"],
      removed: ["closed"],
      modified: [
        {
          sourceKey: "open",
          changes: [{ field: "label", from: "Open tickets", to: "All" }, strategy],
        },
      ],
    });
    expect(schemaDiff.inputSchemaChanges.modified).toEqual([
      {
        inputSchemaKey: "none",
        breaking: true,
        changes: [{ ...strategy, changeType: "modified", breaking: true }],
      },
    ]);
    expect(schemaDiff.breakingChangeDetails).toEqual([
      'Input/schema contract "none" changed.',
      'Source "closed" was removed.',
    ]);
    expect(requiresConfirmation).toBe(true);
  });

  it.each<[string, Partial<DcpPluginManifest>, boolean]>([
    ["no change", {}, false],
    ["a new source", { sources: [...installed.sources, { ...source!, sourceKey: "new" }] }, false],
    [
      "another host",
      trustWith({ allowedNetworkHosts: ["a.example", "b.example", "c.example"] }),
      true,
    ],
    ["fewer hosts", trustWith({ allowedNetworkHosts: [] }), false],
    ["another secret", trustWith({ allowedSecretScopes: ["KEY", "OTHER"] }), true],
    ["a changed binding", trustWith({ secretBindings: [{ ...binding, envVar: "KEY" }] }), true],
    ["no binding", trustWith({ secretBindings: [] }), false],
    ["a higher tier", trustWith({ tier: "cloud_reviewed" }), true],
    ["a lower tier", trustWith({ tier: "local_user_trusted" }), false],
    ["no sandbox", trustWith({ sandboxRequired: false }), true],
  ])("decides whether the user must confirm an update with %s", (_, to, isConfirmationRequired) => {
    const { permissionDiff, requiresConfirmation } = preview(to);
    expect(requiresConfirmation).toBe(isConfirmationRequired);
    expect(permissionDiff.approvalReason).toBe(
      isConfirmationRequired
        ? "The update changes declared permissions or relaxes its trust/sandbox contract."
        : undefined,
    );
  });

  it.each<[string, Partial<UpdatePreviewInput>, boolean]>([
    ["no problem", {}, false],
    ["a pin", { pinnedVersion: "1.0.0" }, true],
    ["a deprecated version", { deprecated: true }, true],
    ["an unverified origin", { provenanceVerified: false }, true],
    [
      "a validation that did not pass",
      { validation: { ...passingReport(installed), status: "warning" } },
      true,
    ],
  ])("decides whether to block an update with %s", (_, input, isBlocked) => {
    expect(preview({}, input).blocked).toBe(isBlocked);
  });

  it("makes a token that depends on the compared data, not on the time or the order of fields", () => {
    const token = preview({}).previewToken;
    const reordered = Object.fromEntries(Object.entries(installed).toReversed());
    const same = preview({}, { from: reordered as any, comparedAt: "2027-01-01T00:00:00.000Z" });
    expect(same.previewToken).toBe(token);
    const others = [
      preview({ description: "New" }),
      preview({}, { candidateSha256: "d" }),
      preview({}, { pinnedVersion: "1.0.0" }),
      preview({}, { deprecated: true }),
    ];
    expect(new Set([token, ...others.map((other) => other.previewToken)]).size).toBe(5);
  });

  it("returns a preview that can be sent as JSON, and refuses to compare two different plugins", () => {
    const changed = preview(trustWith({ secretBindings: [{ ...binding, envVar: "KEY" }] }));
    const sent = JSON.parse(JSON.stringify(changed));
    expect(Schema.decodeUnknownSync(DcpUpdatePreview)(sent)).toEqual(sent);
    expect(() => preview({ pluginId: "orders" })).toThrow(
      "Update identity mismatch: installed tickets, candidate orders",
    );
  });
});
