/**
 * Opens the user's browser for a warehouse sign-in. Every sign-in must use this function. It
 * refuses if the user has forbidden sign-ins to open the browser, or has switched off the work for
 * which the sign-in is needed. The page's address is secret, and never logged.
 */
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { warehouseApplication } from "../application.ts";
import type { OpenAuthBrowserAnswer, OpenAuthBrowserRequest } from "../ipc-protocol.ts";
import {
  isLegacyAutoSyncPaused,
  isLocalDesktopSourceEnabled,
} from "../preferences/local-sources.ts";
import { isExternalAuthBrowserSuppressed } from "../preferences/sign-in-browser.ts";
import {
  type AuthRequestContext,
  findAuthRequestContext,
  neededSignIns,
  signInOf,
} from "./request-contexts.ts";

/** Returns `opened: false` if the user does not allow it. Rejects only if opening fails. */
export async function openExternalAuthBrowser(
  request: OpenAuthBrowserRequest,
): Promise<OpenAuthBrowserAnswer> {
  const { url, provider, source, requestId, requestType, host } = request;
  const context = findAuthRequestContext(provider, requestId, host);
  if (context !== undefined) neededSignIns.add(signInOf(context));
  const logged = {
    provider,
    source,
    requestId: requestId ?? context?.requestId ?? null,
    requestType: requestType ?? context?.requestType ?? null,
    databaseConfigId: context?.databaseConfigId ?? null,
    host: host ?? null,
  };
  const reason = reasonToSuppress(context);
  if (reason !== undefined) {
    console.info("[auth-browser-open] Suppressed external auth browser open", {
      ...logged,
      reason,
    });
    return { opened: false, reason: "external_browser_auth_suppressed" };
  }
  console.info("[auth-browser-open] Opening external auth browser", logged);
  try {
    await warehouseApplication().desktop.openExternally(url);
    return { opened: true };
  } catch (error) {
    console.warn("[auth-browser-open] Failed to open external auth browser", {
      ...logged,
      error: errorMessageWithCause(error),
    });
    throw error;
  }
}

function reasonToSuppress(context: AuthRequestContext | undefined): string | undefined {
  if (context !== undefined) {
    const { orgId, databaseConfigId } = context;
    if (isLegacyAutoSyncPaused()) return "legacy_auto_sync_paused";
    if (databaseConfigId && !isLocalDesktopSourceEnabled(orgId, databaseConfigId)) {
      return "local_source_disabled";
    }
  }
  return isExternalAuthBrowserSuppressed() ? "external_browser_auth_suppressed" : undefined;
}
