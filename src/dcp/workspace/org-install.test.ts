import { describe, expect, it } from "@effect/vitest";
import { Effect } from "effect";
import { sampleBundle } from "./testing/sample-bundle.ts";
import { sampleManifest, writeFiles } from "./testing/sample-plugin.ts";
import { makeWorkspace, readAuditEvents, readInstalledModule } from "./testing/test-workspace.ts";

const first = sampleBundle({ module: "export const version = 1;" });
const second = sampleBundle({
  module: "export const version = 2;",
  manifest: {
    pluginVersion: "1.1.0",
    trust: { ...sampleManifest.trust, tier: "org_admin_trusted", allowedSecretScopes: ["KEY"] },
  },
});
const other = sampleBundle({ manifest: { pluginId: "other" } });

describe("installing a bundle of the organisation", () => {
  it.scopedLive(
    "installs a bundle, updates it only after a confirmed preview, and can go back",
    () =>
      Effect.gen(function* () {
        const workspace = yield* makeWorkspace;
        const installed = yield* workspace.installOrgPluginBundle(first);
        expect(installed).toMatchObject({ pluginId: "tickets", currentVersion: "1.0.0" });
        expect(yield* workspace.installOrgPluginBundle(first)).toEqual(installed);

        const refusal = (options?: object) =>
          Effect.flip(workspace.installOrgPluginBundle(second, options));
        const known = { allowUpdate: true, expectedCurrentVersion: "1.0.0" };
        const { previewToken } = yield* workspace.previewOrgPluginUpdate(second);
        for (const [options, message] of [
          [
            {},
            'Plugin with ID "tickets" is already installed at registry/tickets. Use update to replace it with a verified org version.',
          ],
          [
            { allowUpdate: true },
            "Plugin tickets changed after update discovery; expected no version, found 1.0.0",
          ],
          [
            { deprecatedTarget: true },
            "Deprecated version 1.1.0 cannot be selected for a new install or update",
          ],
          [known, "A current deterministic update preview must be supplied before mutation"],
          [
            { ...known, previewToken },
            "Permission escalation or incompatible schema/source changes require explicit admin confirmation",
          ],
        ] as const) {
          expect((yield* refusal(options)).message).toBe(message);
        }
        expect(yield* readInstalledModule(workspace)).toBe("export const version = 1;");

        const confirmed = { ...known, previewToken, confirmRiskyChanges: true };
        yield* workspace.installOrgPluginBundle(second, confirmed);
        expect(yield* readInstalledModule(workspace)).toBe("export const version = 2;");
        yield* workspace.setInstalledPluginEnabled("tickets", false);
        const back = yield* workspace.rollbackOrgPlugin("tickets");
        expect(back).toMatchObject({ currentVersion: "1.0.0", enabled: false });
        expect(yield* readInstalledModule(workspace)).toBe("export const version = 1;");

        const events = yield* readAuditEvents(workspace);
        expect(events.map(({ eventType }) => eventType)).toEqual([
          "installed",
          "update_previewed",
          "deprecation_warning",
          "update_started",
          "updated",
          "update_succeeded",
          "disabled",
          "rollback_started",
          "update_previewed",
          "update_started",
          "rollback_completed",
        ]);
        expect(events.at(-1)).toMatchObject({
          details: { bundleSha256: first.metadata.sha256, fromVersion: "1.1.0" },
        });
      }),
  );

  it.scopedLive("refuses a bundle that was altered, or that belongs to another plugin", () =>
    Effect.gen(function* () {
      const workspace = yield* makeWorkspace;
      const altered = { ...first, manifest: { ...first.manifest, label: "Other" } };
      const error = yield* Effect.flip(workspace.installOrgPluginBundle(altered));
      expect(error.message).toBe(
        "Org plugin bundle failed provenance verification: Plugin bundle metadata files do not match the verified envelope.",
      );
      expect(yield* readAuditEvents(workspace)).toMatchObject([
        { eventType: "validation_failed", details: { errorClass: "WorkspaceFileParseError" } },
      ]);
      yield* workspace.installOrgPluginBundle(first);
      for (const bundle of [altered, other]) {
        // "MC45" is the version 0.9 in base64.
        yield* writeFiles(workspace.root, { "versions/tickets/MC45/bundle.json": bundle });
        const refused = yield* Effect.flip(workspace.rollbackOrgPlugin("tickets", "0.9"));
        expect(refused._tag).toBe("DcpPluginRollbackUnavailableError");
      }
    }),
  );
});
