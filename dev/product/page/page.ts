/** The stand-in's web application: one panel for each thing that the desktop can do. */
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { aboutPanel } from "./about-panel.ts";
import { appPanel } from "./app-panel.ts";
import { panel } from "./elements.ts";
import { filesPanel } from "./files-panel.ts";
import { portPanel } from "./port-panel.ts";
import { obeyTests } from "./remote.ts";
import { signInPanel } from "./sign-in-panel.ts";

/** Put in place by the server. */
declare const OBEYS_TESTS: boolean;

const { halvex } = window as typeof window & { halvex?: { desktop: DesktopApi } };

document
  .querySelector("main")!
  .append(
    ...(halvex === undefined
      ? [panel("No desktop", "This page runs in a browser. Open it with npm start.")]
      : [aboutPanel, signInPanel, portPanel, filesPanel, appPanel].map((show) =>
          show(halvex.desktop),
        )),
  );

if (OBEYS_TESTS) void obeyTests(halvex?.desktop);
