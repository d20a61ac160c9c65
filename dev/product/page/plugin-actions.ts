/**
 * Keeps the panels about plugins consistent: after any action, all of them ask the desktop for its
 * state again.
 */
import { errorMessage } from "../../../src/base/error-cause.ts";
import { element, result } from "./elements.ts";

const changes = new EventTarget();
/**
 * The button that was pressed last. After an action its list is redrawn, and the new button gets
 * the focus back.
 */
let pressed: { readonly lineId: string | undefined; readonly label: string } | undefined;

export type Outcome = Promise<Node | string>;
/** Makes a button that runs `work` and shows the result in its panel. */
export type Action = (label: string, work: () => Outcome) => HTMLElement;

export function actionsShownIn(answers: HTMLElement): Action {
  return (label, work) => {
    const button = element("button", {}, label);
    button.onclick = () => {
      pressed = { lineId: button.closest(".list-line")?.id, label };
      button.disabled = true;
      const outcome = work()
        .catch(withoutLogTag)
        .finally(() => {
          button.disabled = false;
          changes.dispatchEvent(new Event("change"));
        });
      answers.replaceChildren(result(outcome));
    };
    return button;
  };
}

/**
 * Removes the name in brackets at the start of the desktop's error messages. It is meant for the
 * log.
 */
function withoutLogTag(error: unknown): never {
  throw new Error(errorMessage(error).replace(/^\[[\w-]+\] /, ""));
}

/**
 * Returns an element that is refreshed after every action, and whenever its view opens, because
 * agents can change plugins too.
 */
export function refreshingElement<State>(
  id: string,
  read: () => Promise<State>,
  show: (state: State) => Node,
): HTMLElement {
  const place = element("div", { id }, nothingYet("…"));
  let latest: Promise<State> | undefined;
  const refresh = () => {
    const reading = (latest = read());
    void reading
      .then((state) => {
        if (reading !== latest) return;
        place.replaceChildren(show(state));
        focusPressedIn(place);
      })
      .catch((error: unknown) => place.replaceChildren(result(Promise.reject(error))));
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

function focusPressedIn(place: HTMLElement): void {
  if (!pressed?.lineId || document.activeElement !== document.body) return;
  const line = [...place.querySelectorAll(".list-line")].find(({ id }) => id === pressed!.lineId);
  const buttons = [...(line?.querySelectorAll("button") ?? [])];
  buttons.find(({ textContent }) => textContent === pressed!.label)?.focus();
}

/**
 * One line of a list, with the name and state of an item on the left, and its controls on the
 * right.
 */
export function listLine(
  id: string,
  [name, ...facts]: readonly [string, ...(Node | string)[]],
  controls: readonly Node[],
): HTMLElement {
  const subject = element("div", {}, element("strong", {}, name), ...facts);
  // A form, so that Enter in a field presses its button.
  const form = element("form", { onsubmit: (event) => event.preventDefault() }, ...controls);
  return element("div", { className: "list-line", id }, subject, form);
}

export const nothingYet = (text: string) => element("p", { className: "quiet" }, text);
