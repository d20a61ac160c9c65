/**
 * Shows notifications of the system. A click is reported only to the document that showed the
 * notification. So a hidden page, which stays until the browser ends, shows all notifications.
 */
import type { Desktop } from "../desktop.ts";
import type { ChromiumWindows } from "./app-window.ts";
import { bypassServiceWorkers } from "./browser-windows.ts";
import type { Browser } from "./browser.ts";
import type { DevToolsSession } from "./devtools-pipe.ts";
import { scriptText } from "./script-text.ts";

/** The returned function shows nothing while no window is open. */
export function createNotifications(
  browser: Browser,
  windows: ChromiumWindows,
): Desktop["showNotification"] {
  // The hidden page that shows the notifications, by the DevTools session of its browser.
  const hiddenPages = new WeakMap<DevToolsSession, Promise<DevToolsSession>>();
  const show = async (pageUrl: string, title: string, body: string) => {
    const all = await browser.start();
    const opening = hiddenPages.get(all) ?? openHiddenPage(all, pageUrl);
    hiddenPages.set(all, opening);
    try {
      const expression = scriptText(showInPage, title, body);
      const page = await opening;
      const { result } = await page.send("Runtime.evaluate", { expression, awaitPromise: true });
      return result.value === true;
    } catch {
      hiddenPages.delete(all); // the hidden page is gone, and its notifications too
      return false;
    }
  };
  return ({ title, body, onClick }) => {
    const [window] = windows.all;
    if (window === undefined) return;
    show(window.page.url, title, body).then(
      (wasClicked) => wasClicked && onClick(),
      () => {}, // fails if the browser has ended, and then no window is open
    );
  };
}

/**
 * The system shows the origin of a notification, so the hidden page gets the origin of the
 * application's page. Its requests are answered here and never sent.
 */
async function openHiddenPage(all: DevToolsSession, pageUrl: string): Promise<DevToolsSession> {
  const hidden = { url: "about:blank", hidden: true, background: true };
  const { targetId } = await all.send("Target.createTarget", hidden);
  const { sessionId } = await all.send("Target.attachToTarget", { targetId, flatten: true });
  const page = all.attached(sessionId);
  page.on("Fetch.requestPaused", ({ requestId }) => {
    const responseHeaders = [{ name: "Content-Type", value: "text/plain" }];
    page.tell("Fetch.fulfillRequest", { requestId, responseCode: 200, responseHeaders, body: "" });
  });
  void bypassServiceWorkers(page);
  await page.send("Fetch.enable", {});
  const origin = /^https?:/.test(pageUrl) ? new URL(pageUrl).origin : "http://localhost";
  await page.send("Page.navigate", { url: `${origin}/#notifications` });
  return page;
}

/**
 * Sent to the hidden page as source text. Resolves to whether the notification was clicked. Until
 * then, the pending promise keeps the notification alive.
 */
function showInPage(title: string, body: string): Promise<boolean> {
  const notice = new Notification(title, { body });
  return new Promise((resolve) => {
    notice.addEventListener("click", () => {
      resolve(true);
      notice.close();
    });
    notice.addEventListener("close", () => resolve(false));
    notice.addEventListener("error", () => resolve(false));
  });
}
