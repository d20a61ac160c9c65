/** Draws a context menu above the page, out of reach of the page's scripts. Travels there as text. */

/** A line of its own where it is null. */
export type DrawnItem = {
  readonly role: string;
  readonly label: string;
  readonly enabled: boolean;
} | null;

/** Answers the chosen role, or null when the menu was left. */
export function drawMenu(
  items: readonly DrawnItem[],
  screenX: number,
  screenY: number,
): Promise<string | null> {
  const host = document.createElement("div");
  host.popover = "manual"; // above everything, and not closed by the page
  host.style.cssText =
    "all: initial; position: fixed; inset: auto; margin: 0; padding: 0; border: 0; overflow: visible;";
  const shadow = host.attachShadow({ mode: "closed" });
  const style = new CSSStyleSheet(); // the page's content policy may forbid a style element
  style.replaceSync(`
    :host { color-scheme: light dark; }
    menu { margin: 0; padding: 4px; min-width: 160px; border: 1px solid GrayText; border-radius: 6px;
      background: Canvas; color: CanvasText; font: 13px/20px system-ui, sans-serif; box-shadow: 0 4px 16px #0006; }
    button { all: unset; display: block; box-sizing: border-box; width: 100%; padding: 3px 12px; border-radius: 4px; }
    button:disabled { color: GrayText; }
    button:enabled:hover { background: Highlight; color: HighlightText; }
    hr { margin: 4px 0; border: 0; border-top: 1px solid GrayText; opacity: 0.5; }`);
  shadow.adoptedStyleSheets = [style];
  const menu = document.createElement("menu");
  shadow.append(menu);

  return new Promise((resolve) => {
    const left = new AbortController();
    const close = (role: string | null) => {
      left.abort();
      host.remove();
      resolve(role);
    };
    for (const item of items) {
      if (item === null) {
        menu.append(document.createElement("hr"));
        continue;
      }
      const button = document.createElement("button");
      button.textContent = item.label;
      button.disabled = !item.enabled;
      button.addEventListener("click", () => close(item.role));
      menu.append(button);
    }
    // The field keeps its focus and its selection.
    menu.addEventListener("mousedown", (event) => event.preventDefault());
    const { signal } = left;
    const leave = (event: Event) => {
      const isOutside =
        event instanceof KeyboardEvent ? event.key === "Escape" : event.target !== host;
      if (isOutside) close(null);
    };
    for (const event of ["mousedown", "contextmenu", "keydown", "scroll"]) {
      addEventListener(event, leave, { signal, capture: true });
    }
    for (const event of ["blur", "resize"]) addEventListener(event, leave, { signal });

    document.documentElement.append(host);
    host.showPopover();
    // The window's frame lies mostly above the page.
    const x = screenX - window.screenX;
    const y = screenY - window.screenY - (outerHeight - innerHeight);
    host.style.left = `${Math.max(0, Math.min(x, innerWidth - host.offsetWidth))}px`;
    host.style.top = `${Math.max(0, Math.min(y, innerHeight - host.offsetHeight))}px`;
  });
}
