/** Opens a small window with a document of our own, which asks the user a question. */
import type { Bounds } from "../desktop.ts";
import type { Browser } from "./browser.ts";

export interface QuestionWindow {
  /**
   * The first text that the document passes to its function `answer`. Undefined if the window was
   * closed first.
   */
  readonly answer: Promise<string | undefined>;
  toFront(): void;
  close(): void;
}

/** `html` is a complete document. Texts from elsewhere must be escaped in it. */
export async function openQuestionWindow(
  browser: Browser,
  { html, bounds }: { readonly html: string; readonly bounds: Bounds },
): Promise<QuestionWindow> {
  const window = await browser.openWindow(bounds);
  const { devTools, closed, close } = window;
  window.onCrash(close);
  const answered = new Promise<string>((resolve) => {
    devTools.on("Runtime.bindingCalled", ({ payload }) => resolve(payload));
  });
  const show = async () => {
    await Promise.all([
      devTools.send("Runtime.enable"),
      devTools.send("Runtime.addBinding", { name: "answer" }),
    ]);
    const url = `data:text/html;charset=utf-8;base64,${Buffer.from(html).toString("base64")}`;
    await devTools.send("Page.navigate", { url });
  };
  await show().catch(close); // fails only if the user has closed the window
  const answer = Promise.race([answered, closed.then(() => undefined)]);
  void answer.then(close);
  return { answer, toFront: () => devTools.tell("Page.bringToFront"), close };
}
