/**
 * Receives the page's sign-in to the product's cloud, and its requests to sign out of warehouses.
 */
import {
  ClerkTokenSchema,
  PiHarnessFlagSchema,
  ZeroAuthInputSchema,
} from "../../contract/desktop-contract/sign-in.ts";
import { DatabricksHostParams } from "../../contract/desktop-contract/warehouse.ts";
import { setPiHarnessEnabled } from "../../shared/harness-flag.ts";
import {
  initDesktopZero,
  stopDesktopZero,
  updateDesktopZeroClerkToken,
} from "../../warehouse/cloud-work/listening/listener.ts";
import { handleMessage, handleRequest, NoPayload } from "../channels/channel-handlers.ts";
import { isTrustedSender, senderUrl } from "../channels/trusted-sender.ts";
import { summarizeUrlForLog } from "../instrumentation/auth-summaries.ts";
import type { ShellState } from "../shell-state.ts";
import { clearFreshDesktopAuthAfterSignIn } from "../window/fresh-sign-in-required.ts";

export function registerCloudWorkChannels(shell: ShellState): void {
  const { pageChannels } = shell.desktop;

  handleMessage(pageChannels, "zeroAuth", ZeroAuthInputSchema, (identity) => {
    console.info(`[desktop-main] Received zero auth for org ${identity.orgId}`);
    clearFreshDesktopAuthAfterSignIn(shell);
    initDesktopZero(identity);
  });
  handleMessage(pageChannels, "updateClerkToken", ClerkTokenSchema, updateDesktopZeroClerkToken);
  handleMessage(pageChannels, "stopZero", NoPayload, stopDesktopZero);
  handleMessage(pageChannels, "updatePiHarnessFlag", PiHarnessFlagSchema, ({ enabled }, sender) => {
    if (isTrustedSender(shell, sender)) return setPiHarnessEnabled(enabled);
    console.warn("[security] ignored pi harness flag update from untrusted sender", {
      senderId: sender.page.id,
      senderUrl: summarizeUrlForLog(senderUrl(sender)),
    });
  });

  handleRequest(pageChannels, "bigquerySignOut", NoPayload, async () => {
    const { signOutBigQuery } = await import("../../warehouse/sign-in/bigquery.ts");
    signOutBigQuery();
    return { ok: true };
  });
  handleRequest(pageChannels, "databricksSignOut", DatabricksHostParams, async ({ host }) => {
    const { signOutDatabricks } = await import("../../warehouse/sign-in/databricks.ts");
    await signOutDatabricks(host);
    return { ok: true };
  });
}
