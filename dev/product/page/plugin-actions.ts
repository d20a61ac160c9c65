/** The panels about plugins show one state: after any action, all of them ask the desktop again. */
import { element, result } from "./elements.ts";

const changes = new EventTarget();

export type Outcome = Promise<Node | string>;
/** Makes a button whose work shows what it gives in one place of its panel. */
export type Action = (label: string, work: () => Outcome) => HTMLElement;

/** `heading` tells whose answer it is. */
export function actionsShownIn(answers: HTMLElement, heading?: string): Action {
  return (label, work) => {
    const button = element("button", {}, label);
    button.onclick = () => {
      button.disabled = true;
      const outcome = work().finally(() => {
        button.disabled = false;
        changes.dispatchEvent(new Event("change"));
      });
      answers.replaceChildren(heading ? element("h3", {}, heading) : "", result(outcome));
    };
    return button;
  };
}

/** Filled after every action, and whenever its view is opened: agents may have been at work. */
export function keptFresh(id: string, read: () => Outcome): HTMLElement {
  const place = element("div", { id });
  let latest: Outcome | undefined;
  const refresh = () => {
    const reading = (latest = read());
    void reading
      .catch(() => result(reading))
      .then((shown) => reading === latest && place.replaceChildren(shown));
  };
  changes.addEventListener("change", refresh);
  let wasShown = false;
  new ResizeObserver(() => {
    const isShown = place.offsetWidth > 0;
    if (isShown && !wasShown) refresh();
    wasShown = isShown;
  }).observe(place);
  return place;
}

export const nothingYet = (text: string) => element("p", { className: "quiet" }, text);
