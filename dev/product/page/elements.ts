/** Builds the page's elements; texts stay texts. */
import { errorMessage } from "../../../src/base/error-cause.ts";
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: readonly (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = Object.assign(document.createElement(tag), properties);
  made.append(...children);
  return made;
}

/** One capability of the desktop, shown as a card. */
export function panel(title: string, purpose: string, ...content: readonly Node[]): HTMLElement {
  return element("section", {}, element("h2", {}, title), element("p", {}, purpose), ...content);
}

/** Shows what the work gives or says, also when it fails. */
export function result(work: Promise<Node | string>): HTMLElement {
  const output = element("output", {}, "…");
  work.then(
    (shown) => output.replaceChildren(shown),
    (error: unknown) => {
      output.className = "failed";
      output.replaceChildren(errorMessage(error));
    },
  );
  return output;
}
