/**
 * Asks the user before a link signs them in, unless they have begun a sign-in here. Only one
 * question is open at a time.
 */
import { summarizeUrlForLog } from "../instrumentation/auth-summaries.ts";
import { appendNavigationLog } from "../instrumentation/navigation-log.ts";
import type { ShellState } from "../shell-state.ts";
import { loadPage } from "./window-navigation.ts";

const SIGN_IN = 1;
const QUESTION = {
  message: "Sign in with another account?",
  detail:
    'A link from outside Kelto wants to sign you in. The account in this window will change, and work from the new account\'s organisation will run on this computer: its agents can run commands and read your files, and its queries use your warehouse sign-ins.\n\nChoose "Sign in" only if you have just signed in to Kelto in your browser.',
  buttons: ["Cancel", "Sign in"],
  default: 0,
  cancel: 0,
};

/** Without a window, the question waits until the next one opens. */
export function askBeforeSignIn(shell: ShellState, target: string): void {
  if (shell.signInQuestion !== undefined) {
    console.warn("[deep-link] dropped a sign-in that came during the question about another one");
    return;
  }
  shell.signInQuestion = { target, isShown: false };
  const { mainWindow } = shell;
  if (mainWindow === undefined || mainWindow.page.url === "") return;
  mainWindow.restoreAndFocus();
  void showSignInQuestion(shell);
}

/** Must be called when the main window becomes visible. Never rejects. */
export async function showSignInQuestion(shell: ShellState): Promise<void> {
  const { desktop, mainWindow, signInQuestion } = shell;
  if (mainWindow === undefined || signInQuestion === undefined || signInQuestion.isShown) return;
  signInQuestion.isShown = true;
  const { target } = signInQuestion;
  const answer = await desktop.dialogs.ask({ over: mainWindow, ...QUESTION }).catch((error) => {
    console.error("[deep-link] the question before a sign-in failed:", error);
    return QUESTION.cancel;
  });
  shell.signInQuestion = undefined;
  const isWanted = answer === SIGN_IN;
  appendNavigationLog(shell, "deep-link-sign-in-answered", {
    target: summarizeUrlForLog(target),
    isWanted,
  });
  if (!isWanted) {
    shell.handledDeepLink = undefined; // so that the same link can be opened again
    return;
  }
  mainWindow.restoreAndFocus();
  await loadPage(mainWindow, target, "[deep-link] failed to load target:");
}
