/**
 * The one way from a warehouse sign-in to the user's browser. It stays shut for work that the user has
 * switched off. The address is never logged.
 */
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { warehouseApplication } from "../application.ts";
import type { OpenAuthBrowserAnswer, OpenAuthBrowserRequest } from "../ipc-protocol.ts";
import {
  isLegacyAutoSyncPaused,
  isLocalDesktopSourceEnabled,
} from "../preferences/local-sources.ts";
import { isExternalAuthBrowserSuppressed } from "../preferences/sign-in-browser.ts";
import { type AuthRequestContext, findAuthRequestContext } from "./request-contexts.ts";

/** A refusal is an answer; only a browser that cannot be opened is a failure. */
export async function openExternalAuthBrowser(
  request: OpenAuthBrowserRequest,
): Promise<OpenAuthBrowserAnswer> {
  const { url, provider, source, requestId, requestType, host } = request;
  const context = findAuthRequestContext(provider, requestId, host);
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
