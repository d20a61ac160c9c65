import { beforeEach, describe, expect, it, vi } from "vitest";
import { DesktopInvokeChannels } from "../../contract/desktop-contract/channels.ts";
import { loggedEvents, setUpTestPluginHost } from "../../dcp-host/testing/test-plugin-host.ts";
import {
  createScriptedDesktop,
  type ScriptedDesktop,
} from "../../platform/testing/scripted-desktop.ts";
import type { ScriptedPage } from "../../platform/testing/scripted-page.ts";
import { authorizeDcpSecretHostApproval } from "../../warehouse/cloud-work/connection/secret-approval.ts";
import { createTestShell } from "../testing/scripted-shell.ts";
import { registerLocalSecretChannels } from "./local-secret-channels.ts";
import { registerPermissionChannels } from "./permission-channels.ts";

vi.mock("../../warehouse/cloud-work/connection/secret-approval.ts");

let desktop: ScriptedDesktop;
let page: ScriptedPage;
beforeEach(async () => {
  desktop = createScriptedDesktop();
  setUpTestPluginHost(desktop);
  const shell = createTestShell(desktop);
  registerLocalSecretChannels(shell);
  registerPermissionChannels(desktop.pageChannels);
  page = await desktop.openPage("http://localhost:5173/");
  shell.mainWindow = desktop.windows.all[0];
});
const ask = (name: keyof typeof DesktopInvokeChannels, ...values: unknown[]) =>
  page.bridge.invoke(DesktopInvokeChannels[name], ...values);

describe("a host approval", () => {
  it("refuses a host approval from a second window, before it decodes the payload", async () => {
    page = await desktop.openPage("http://localhost:5173/");
    await expect(ask("setDcpSecretHostApproval", 5)).rejects.toThrow(
      "trusted desktop admin surface",
    );
  });

  it("a failing host approval blocks neither the list of secrets nor the next change", async () => {
    const secret = { handle: "h", label: "Old", value: "x", pluginId: "shop", secretKey: "token" };
    await ask("upsertDcpLocalSecret", secret);
    const cloud = Promise.withResolvers<never>();
    vi.mocked(authorizeDcpSecretHostApproval).mockReturnValue(cloud.promise);
    const approval = ask("setDcpSecretHostApproval", {
      handle: "h",
      host: "a.test",
      approved: true,
    });
    const next = ask("upsertDcpLocalSecret", { ...secret, label: "New" });
    await expect.poll(() => authorizeDcpSecretHostApproval).toHaveBeenCalled();
    expect(await ask("listDcpLocalSecrets")).toMatchObject([{ label: "Old" }]);
    cloud.reject(new Error("No administrator"));
    await expect(approval).rejects.toThrow("No administrator");
    expect(await next).toMatchObject({ label: "New", hostApprovals: [] });
  });
});

it("stores and logs a granted permission and its revocation, but refuses an empty resource", async () => {
  const actor = { actorType: "user", actorId: "ada" };
  const key = {
    pluginId: "shop",
    pluginVersion: "1",
    permissionType: "network",
    resource: "a.test",
  };
  await ask("grantDcpPluginPermission", { ...key, grantedBy: actor });
  await expect(ask("revokeDcpPluginPermission", "shop", "1", "network", "", actor)).rejects.toThrow(
    "non empty",
  );
  await ask("revokeDcpPluginPermission", ...Object.values(key), actor);
  expect(await ask("listDcpPluginPermissions")).toMatchObject([{ ...key, granted: false }]);
  expect(await ask("listDcpPluginPermissions", "shop", "2")).toEqual([]);
  await expect
    .poll(async () => new Set(await loggedEvents()))
    .toEqual(
      new Set(
        ["permission_granted", "permission_denied"].map((eventType) => ({
          eventType,
          ...key,
          ...actor,
        })),
      ),
    );
});
