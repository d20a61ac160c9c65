/** Dialogs that the test answers in place of a user. */
import type { AppWindow, Dialogs } from "../desktop.ts";

type Question = Parameters<Dialogs["ask"]>[0];
type FileOptions = Parameters<Dialogs["pickFile"]>[0];
/** The index of a button, the picked path, or null for "cancel". An error lets the dialog fail. */
type Answer = number | string | null | Error;

export interface ScriptedDialogs extends Dialogs {
  /** Answers the oldest open dialog or, when none is open, the next one. */
  answer(answer: Answer): void;
  /** All dialogs so far. */
  readonly shown: readonly ShownDialog[];
}
export type ShownDialog =
  | ({ readonly kind: "question" } & Question)
  | ({ readonly kind: "folder" | "file" } & Partial<FileOptions>);

export function createScriptedDialogs(): ScriptedDialogs {
  const shown: ShownDialog[] = [];
  const early: Answer[] = [];
  const open: ((answer: Answer) => void)[] = [];

  const show = (dialog: ShownDialog, over?: AppWindow, isOver?: AbortSignal) =>
    new Promise<number | string | null>((resolve, reject) => {
      shown.push(dialog);
      const close = (answer: Answer) => {
        if (open.includes(close)) open.splice(open.indexOf(close), 1);
        if (answer instanceof Error) reject(answer);
        else resolve(answer);
      };
      const answer = early.shift();
      if (answer !== undefined) return close(answer);
      open.push(close);
      over?.on("closed", () => close(null)); // the dialog closes with its window
      isOver?.addEventListener("abort", () => close(null));
    });
  const pick = async (dialog: ShownDialog, over: AppWindow) => {
    const path = await show(dialog, over);
    if (typeof path === "number") throw new Error("A picker was answered with a button");
    return path;
  };
  return {
    async ask(question) {
      const button = await show({ kind: "question", ...question }, question.over, question.isOver);
      if (typeof button === "string") throw new Error("A question was answered with a path");
      return button ?? question.cancel;
    },
    pickFolder: (options) => pick({ kind: "folder", ...options }, options.over),
    pickFile: (options) => pick({ kind: "file", ...options }, options.over),
    answer(answer) {
      const close = open.shift();
      if (close === undefined) early.push(answer);
      else close(answer);
    },
    shown,
  };
}
