import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element, panel, result } from "./elements.ts";

export function aboutPanel(desktop: DesktopApi): HTMLElement {
  return panel("This computer", "Answered by the main process.", result(describe(desktop)));
}

async function describe(desktop: DesktopApi): Promise<Node> {
  const info = (await desktop.getInfo()) as Record<string, unknown>;
  const lines = Object.entries(info).flatMap(([name, value]) => [
    element("dt", {}, name),
    element("dd", { id: `info-${name}` }, String(value)),
  ]);
  return element("dl", {}, ...lines);
}
