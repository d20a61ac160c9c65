/**
 * Sends a few events to the product's analytics, with an id of the installation, not of its user.
 * Errors never stop the application: if no caller waits for an event, its error is only logged.
 */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { Schema } from "effect";
import { replaceFile } from "../../base/replace-file.ts";
import { buildSettings } from "../../contract/build-settings.ts";

const AnalyticsIdentity = Schema.Struct({
  distinctId: Schema.String,
  /** ISO 8601, in UTC. */
  firstSeenAt: Schema.String,
});
export type AnalyticsIdentity = typeof AnalyticsIdentity.Type;

const readIdentity = Schema.decodeUnknownSync(Schema.parseJson(AnalyticsIdentity));

let currentIdentity: AnalyticsIdentity | undefined;
let identityFile: string | undefined;
let hasWarnedOfMissingKey = false;

/**
 * Reports this start of the application. Rejects only if the identity of a new installation cannot
 * be stored.
 */
export async function initDesktopAnalytics(start: {
  readonly appVersion: string;
  readonly platform: string;
  readonly userDataPath: string;
}): Promise<AnalyticsIdentity> {
  identityFile = join(start.userDataPath, "analytics.json");
  const properties = { app_version: start.appVersion, platform: start.platform };
  let identity = await storedIdentity(identityFile);
  if (identity === undefined) {
    identity = newIdentity();
    await storeIdentity(identityFile, identity);
    warnOnFailure(
      postAnalyticsCapture("desktop_first_launch", identity.distinctId, properties),
      "[desktop-analytics] failed to capture first launch",
    );
  }
  warnOnFailure(
    postAnalyticsCapture("desktop_app_opened", identity.distinctId, properties),
    "[desktop-analytics] failed to capture app opened",
  );
  currentIdentity = identity;
  return identity;
}

/**
 * Returns the installation's identity. If none could be read or stored, creates one, and tries
 * again to store it.
 */
export function getDesktopAnalyticsState(): AnalyticsIdentity {
  if (currentIdentity === undefined) {
    currentIdentity = newIdentity();
    if (identityFile !== undefined) {
      warnOnFailure(
        storeIdentity(identityFile, currentIdentity),
        "[desktop-analytics] failed to persist fallback analytics state",
      );
    }
  }
  return currentIdentity;
}

/**
 * Resolves when the server has answered, whatever its status. Rejects if the event cannot be sent.
 */
export async function captureDesktopEvent(event: string, properties: object): Promise<void> {
  await postAnalyticsCapture(event, getDesktopAnalyticsState().distinctId, properties);
}

export async function postAnalyticsCapture(
  event: string,
  distinctId: string,
  properties: object,
): Promise<void> {
  const { analyticsCaptureUrl, analyticsWriteKey, isPackaged } = buildSettings;
  if (analyticsWriteKey === "") {
    if (!isPackaged && !hasWarnedOfMissingKey) {
      hasWarnedOfMissingKey = true;
      console.warn(
        "[desktop-analytics] PostHog project token unavailable; desktop analytics capture skipped",
      );
    }
    return;
  }
  const answer = await fetch(analyticsCaptureUrl, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({
      api_key: analyticsWriteKey,
      event,
      distinct_id: distinctId,
      properties,
    }),
  });
  await answer.body?.cancel();
}

/**
 * Called by the page when the user clicks "Get started". Returns whether the click could be
 * reported.
 */
export async function captureGetStartedClicked(): Promise<{ readonly success: boolean }> {
  try {
    await captureDesktopEvent("desktop_get_started_clicked", {});
    return { success: true };
  } catch (error) {
    console.warn("[desktop-analytics] failed to capture get started clicked", error);
    return { success: false };
  }
}

/** Reports that a link has brought the user back from a web page. Ignores all other links. */
export function captureAuthCallbackConsumed(link: string): void {
  const url = URL.parse(link);
  const { action, mode } = Object.fromEntries(url?.searchParams ?? []);
  if (url?.host !== "auth-callback" || !AUTH_CALLBACK_ACTIONS.has(action)) return;
  const version = /^\d+\.\d+\.\d+(?:-[A-Za-z0-9.-]+)?/.exec(buildSettings.version)?.[0];
  warnOnFailure(
    captureDesktopEvent("desktop_auth_callback_consumed", {
      callback_action: action,
      callback_mode: action === "billing-return" && mode === "resume" ? mode : null,
      ...(version !== undefined && { desktop_version: version }),
      has_desktop_auth_callback_v1: true,
      host: url.host,
      path: url.pathname || "/",
    }),
    "[desktop-analytics] failed to capture auth callback consumption",
  );
}
const AUTH_CALLBACK_ACTIONS = new Set<unknown>(["sign-in", "sign-out", "billing-return"]);

function newIdentity(): AnalyticsIdentity {
  return { distinctId: randomUUID(), firstSeenAt: new Date().toISOString() };
}

async function storedIdentity(file: string): Promise<AnalyticsIdentity | undefined> {
  try {
    return readIdentity(await readFile(file, "utf8"));
  } catch {
    return undefined;
  }
}

async function storeIdentity(file: string, identity: AnalyticsIdentity): Promise<void> {
  await replaceFile(file, `${JSON.stringify(identity, null, 2)}\n`);
}

function warnOnFailure(work: Promise<unknown>, warning: string): void {
  work.catch((error: unknown) => console.warn(warning, error));
}
