/** Notifications of the system, shown by the page in the application's name. */
import type { Desktop } from "../desktop.ts";
import type { ChromiumWindows } from "./app-window.ts";

type Notice = Parameters<Desktop["showNotification"]>[0];

/** Shows nothing without a window. */
export function showNotification(windows: ChromiumWindows, { title, body, onClick }: Notice): void {
  windows.all[0]?.page.runInBridgeWorld(showInPage, title, body).then(
    (wasClicked) => {
      if (wasClicked) onClick();
    },
    () => {}, // the page has gone, and its notice with it
  );
}

/** Travels to the window as text. The pending answer keeps the notice until it is clicked or closed. */
function showInPage(title: string, body: string): Promise<boolean> {
  const notice = new Notification(title, { body });
  return new Promise((resolve) => {
    notice.addEventListener("click", () => resolve(true));
    notice.addEventListener("close", () => resolve(false));
    notice.addEventListener("error", () => resolve(false));
  });
}
