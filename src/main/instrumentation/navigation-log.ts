/**
 * Logs which pages the window opens and how sign-ins go, one JSON record per line, without secrets.
 */
import { appendFileSync } from "node:fs";
import type { ShellState } from "../shell-state.ts";
import { classifyNetworkError, summarizeAuthCookies } from "./auth-summaries.ts";
import { rotateIfTooLarge } from "./file-log.ts";

export function appendNavigationLog(
  { settings }: Pick<ShellState, "settings">,
  event: string,
  fields: Readonly<Record<string, unknown>>,
): void {
  const { correlationId, navigationLogFile } = settings;
  const at = new Date().toISOString();
  try {
    rotateIfTooLarge(navigationLogFile);
    const line = JSON.stringify({ at, correlationId, event, ...fields });
    appendFileSync(navigationLogFile, `${line}\n`);
  } catch (error) {
    console.warn("[desktop-navigation-log] failed to write log", error);
  }
}

/** Reading cookies from the browser takes a moment, so this entry can come after later events. */
export async function logAuthCookies(shell: ShellState, event: string): Promise<void> {
  const fields = await shell.desktop.webSession.cookies().then(
    (cookies) => ({ cookies: summarizeAuthCookies(cookies, Date.now()) }),
    (error: unknown) => ({ cookieReadError: classifyNetworkError(error) }),
  );
  appendNavigationLog(shell, event, fields);
}
