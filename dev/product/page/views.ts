/**
 * The page's navigation. Hidden views stay in the document, so that an answer goes on while the
 * user looks at another view.
 */
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element } from "./elements.ts";

export interface View {
  readonly title: string;
  readonly panels: readonly ((desktop: DesktopApi) => HTMLElement)[];
  /** Shows the panels as small cards beside each other. Otherwise each panel has the full width. */
  readonly isGrid?: boolean;
}

const SHOWN_VIEW = "shown-view";

export function showViews(views: readonly View[], desktop: DesktopApi): void {
  const made = views
    .filter(({ panels }) => panels.length > 0)
    .map(({ title, panels, isGrid }) => {
      const id = `show-${title.toLowerCase().replace(" ", "-")}`;
      const cards = panels.map((make) => make(desktop));
      return {
        title,
        button: element("button", { id, onclick: () => show(title) }, title),
        content: element(
          "div",
          { className: "view" },
          element("h1", {}, title),
          element("div", { className: isGrid ? "panels grid" : "panels" }, ...cards),
        ),
      };
    });

  function show(wanted: string | null): void {
    const shown = made.find(({ title }) => title === wanted) ?? made[0]!;
    for (const view of made) {
      view.content.hidden = view !== shown;
      view.button.ariaCurrent = view === shown ? "page" : null;
    }
    localStorage.setItem(SHOWN_VIEW, shown.title);
  }

  document.querySelector("nav")!.append(...made.map(({ button }) => button));
  document.querySelector("main")!.append(...made.map(({ content }) => content));
  show(localStorage.getItem(SHOWN_VIEW));
}
