/** The stand-in's web application: one panel for each thing that the desktop can do, in a few views. */
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { aboutPanel } from "./about-panel.ts";
import { appPanel } from "./app-panel.ts";
import { chatPanel } from "./chat-panel.ts";
import { cloudPanel } from "./cloud-panel.ts";
import { panel } from "./elements.ts";
import { filesPanel } from "./files-panel.ts";
import { modelPanel } from "./model-panel.ts";
import { pluginPanels } from "./plugins-panel.ts";
import { portPanel } from "./port-panel.ts";
import { obeyTests } from "./remote.ts";
import { signedInPerson } from "./signed-in-person.ts";
import { snowflakePanel } from "./snowflake-panel.ts";
import { showViews, type View } from "./views.ts";

/** Whether tests can run functions in this page. The server sets it when it bundles the page. */
declare const OBEYS_TESTS: boolean;

const VIEWS: readonly View[] = [
  { title: "Chat", panels: [chatPanel, modelPanel] },
  { title: "Warehouse", panels: [cloudPanel, snowflakePanel] },
  { title: "Plugins", panels: pluginPanels },
  { title: "This desktop", panels: [aboutPanel, portPanel, filesPanel, appPanel], isGrid: true },
];

const { halvex } = window as typeof window & { halvex?: { desktop: DesktopApi } };

if (halvex === undefined) {
  const notice = panel(
    "This page works only in Kelto Desktop",
    "Run npm start, and use the window that opens.",
  );
  document.querySelector("main")!.append(notice);
} else {
  showViews(VIEWS, halvex.desktop);
  document.querySelector("footer")!.append(signedInPerson(halvex.desktop));
}

if (OBEYS_TESTS) void obeyTests(halvex?.desktop);
