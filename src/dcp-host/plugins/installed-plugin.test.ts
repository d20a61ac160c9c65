import { expect, it } from "vitest";
import { writeTree } from "../../base/testing/write-tree.ts";
import { sampleManifest } from "../../dcp/workspace/testing/sample-plugin.ts";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import { upsertDcpLocalSecret } from "../local-secrets.ts";
import { setUpTestPluginHost } from "../testing/test-plugin-host.ts";
import { sourceSpec } from "../testing/test-plugins.ts";
import { openInstalledPlugin } from "./installed-plugin.ts";

const binding = (key: string, required: boolean) => ({
  key,
  label: `The ${key}`,
  required,
  scopes: [],
  provider: "desktop_secure_storage",
  visibility: "desktop_local_only",
  valuePolicy: "runtime_injection",
});

it("runs a plugin with the permissions of its install record, or else of its manifest", () => {
  const { root } = setUpTestPluginHost(createScriptedDesktop());
  const secretBindings = [binding("stored", true), binding("key", true), binding("extra", false)];
  const trust = { ...sampleManifest.trust, permissions: { secrets: ["stored"] }, secretBindings };
  const record = {
    version: "1.0.0",
    pluginId: "tickets",
    pluginVersion: "1.0.0",
    installedAt: "2026-01-01T00:00:00.000Z",
    entrypoint: { path: "a.js", sha256: "0" },
    permissions: { secrets: [] },
  };
  writeTree(root, { "registry/tickets/manifest.json": { ...sampleManifest, trust } });
  upsertDcpLocalSecret({ label: "a", value: "b", pluginId: "tickets", secretKey: "stored" });
  const prepare = () => {
    const plugin = openInstalledPlugin(root, "tickets");
    expect(plugin.missingSecrets).toEqual(["The key"]);
    return plugin.prepare({
      pluginVersion: "1.0.0",
      orgId: "org",
      spec: sourceSpec("tickets", "open"),
      trustTier: "local_user_trusted",
    });
  };
  expect(prepare()).toMatchObject({
    pluginId: "tickets",
    secretNames: ["stored"],
    hostPermissions: { secrets: ["stored"] },
  });
  writeTree(root, { "registry/tickets/install-record.json": record });
  expect(prepare()).toMatchObject({ hostPermissions: { secrets: [] } });
});
