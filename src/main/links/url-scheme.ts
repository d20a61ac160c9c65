/**
 * Registers this application with the system, so that it opens links of its own URL scheme. In
 * development each checkout has a scheme of its own.
 */
import { homedir } from "node:os";
import { isAbsolute, join, relative, resolve } from "node:path";
import { errorMessage } from "../../base/error-cause.ts";
import { desktopEntry, installLinkHandler } from "../../platform/desktop-entries.ts";
import { summarizeUrlForLog } from "../instrumentation/auth-summaries.ts";
import type { ShellState } from "../shell-state.ts";

export class LinuxDevProtocolRegistrationError extends Error {
  readonly _tag = "LinuxDevProtocolRegistrationError";
}

/** Never rejects, so the caller need not wait for it. */
export async function registerDesktopProtocol(shell: ShellState): Promise<void> {
  const { desktop, settings } = shell;
  const { isPackaged, urlScheme } = settings;
  if (isPackaged) desktop.registerUrlScheme(urlScheme);
  else await registerDevelopmentScheme(shell);
  console.log("[startup] desktop protocol config", {
    appName: desktop.app.name,
    desktopProtocol: urlScheme,
    defaultUrl: summarizeUrlForLog(settings.entryUrl),
    ...(!isPackaged && { devFrontendOrigin: settings.devFrontendOrigin }),
    stateFile: settings.windowStateFile,
  });
}

async function registerDevelopmentScheme({ desktop, settings }: ShellState): Promise<void> {
  const { urlScheme, platform } = settings;
  for (const scheme of ["halvex", "halvex-dev", urlScheme]) desktop.unregisterUrlScheme(scheme);
  const executable = process.execPath;
  const entryScript = process.argv[1] === undefined ? undefined : resolve(process.argv[1]);
  const isRegistered =
    platform === "linux" &&
    entryScript !== undefined &&
    (await registerLinuxDevProtocolHandler({
      scheme: urlScheme,
      executable,
      entryScript,
      applicationsFolder: join(homedir(), ".local/share/applications"),
    }).then(
      ({ desktopFileName }) => {
        console.log(`[deep-link] registered ${urlScheme}:// through ${desktopFileName}`);
        return true;
      },
      (error: unknown) => {
        console.warn("[deep-link] Linux XDG registration failed", error);
        return false;
      },
    ));
  if (!isRegistered) {
    const command = entryScript === undefined ? undefined : { executable, args: [entryScript] };
    desktop.registerUrlScheme(urlScheme, command);
  }
  console.log(`[deep-link] refreshed ${urlScheme}:// registration for this worktree`);
}

export interface DevProtocolHandler {
  readonly scheme: string;
  readonly executable: string;
  readonly entryScript: string;
}

/**
 * Rejects with a `LinuxDevProtocolRegistrationError` if a value is invalid, or with the error of
 * `xdg-mime`.
 */
export async function registerLinuxDevProtocolHandler({
  applicationsFolder,
  ...handler
}: DevProtocolHandler & { readonly applicationsFolder: string }): Promise<{
  readonly desktopFileName: string;
  readonly desktopFilePath: string;
}> {
  const { scheme } = handler;
  if (!isAbsolute(applicationsFolder)) {
    throw refusal("desktop applications directory must be absolute");
  }
  const content = buildLinuxDevProtocolDesktopEntry(handler);
  const desktopFileName = `kelto-${scheme}.desktop`;
  const desktopFilePath = resolve(applicationsFolder, desktopFileName);
  if (relative(applicationsFolder, desktopFilePath) !== desktopFileName) {
    throw refusal("desktop protocol file escaped the applications directory");
  }
  await installLinkHandler(desktopFilePath, content, scheme);
  return { desktopFileName, desktopFilePath };
}

export function buildLinuxDevProtocolDesktopEntry(handler: DevProtocolHandler): string {
  const { scheme, executable, entryScript } = handler;
  if (!/^[a-z][a-z0-9+.-]*$/.test(scheme)) throw refusal(`invalid desktop protocol: ${scheme}`);
  if (!isAbsolute(executable) || !isAbsolute(entryScript)) {
    throw refusal("desktop protocol executable and entry paths must be absolute");
  }
  try {
    return desktopEntry({
      name: "Kelto Development URL Handler",
      comment: "Open Kelto development callbacks",
      category: "Development",
      scheme,
      command: [executable, entryScript],
    });
  } catch (error) {
    throw refusal(errorMessage(error));
  }
}

const refusal = (message: string) => new LinuxDevProtocolRegistrationError(message);
