import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element, panel, result } from "./elements.ts";

const SIZES = [16, 18, 20] as const;

export function appPanel(desktop: DesktopApi): HTMLElement {
  const clicked = element("output", { id: "clicked" });
  desktop.onNotificationClicked((actionUrl) => {
    clicked.textContent = `The notification led to ${String(actionUrl)}.`;
  });
  return panel(
    "Text and notifications",
    "A new text size applies after a restart.",
    result(chooseSize(desktop)),
    element(
      "button",
      {
        onclick: () =>
          desktop.showNotification({
            title: "Your report is ready",
            body: "Click to open it.",
            actionUrl: "/reports/1",
          }),
      },
      "Notify me",
    ),
    element("button", { onclick: () => void desktop.restartApp() }, "Restart Kelto"),
    clicked,
  );
}

async function chooseSize(desktop: DesktopApi): Promise<Node> {
  const { defaultFontSize } = (await desktop.desktopFontSizePref.get()) as {
    defaultFontSize: number;
  };
  const choices = SIZES.map((size) =>
    element("option", { value: String(size), selected: size === defaultFontSize }, `${size} px`),
  );
  const select = element("select", { id: "font-size" }, ...choices);
  select.addEventListener("change", () => {
    void desktop.desktopFontSizePref.set(Number(select.value));
  });
  return select;
}
