/** Stores the window's place, last page and sign-in state for the next launch. */
import { readFileSync } from "node:fs";
import { replaceFileSync } from "../../base/replace-file.ts";
import type { Bounds } from "../../platform/desktop.ts";

export interface WindowState {
  readonly bounds?: Bounds;
  /** The last page that the next launch can reopen. */
  readonly lastUrl?: string;
  /** Both flags are set while the next sign-in must not reuse an old session. */
  readonly freshDesktopAuthInProgress?: boolean;
  readonly freshDesktopAuthRequired?: boolean;
  /**
   * When the user began to sign in through the system's browser. The application may restart before
   * the user has signed in.
   */
  readonly signInBegunAt?: number;
}

/** Ignores fields of a wrong type, and a file that cannot be read. */
export function readWindowState(file: string): WindowState {
  const { bounds, lastUrl, freshDesktopAuthInProgress, freshDesktopAuthRequired, signInBegunAt } =
    readRecord(file);
  return withoutAbsent({
    bounds: boundsFrom(bounds),
    lastUrl: typeof lastUrl === "string" ? lastUrl : undefined,
    freshDesktopAuthInProgress: flagFrom(freshDesktopAuthInProgress),
    freshDesktopAuthRequired: flagFrom(freshDesktopAuthRequired),
    signInBegunAt: typeof signInBegunAt === "number" ? signInBegunAt : undefined,
  });
}

/** Changes these fields of the file. Undefined removes a field. Errors are ignored. */
export function updateWindowState(
  file: string,
  changes: { readonly [Field in keyof WindowState]: WindowState[Field] | undefined },
): void {
  const state = withoutAbsent({ ...readWindowState(file), ...changes });
  try {
    replaceFileSync(file, JSON.stringify(state, null, 2));
  } catch {
    // The next launch finds the old state.
  }
}

function readRecord(file: string): Record<string, unknown> {
  try {
    return Object(JSON.parse(readFileSync(file, "utf8"))) as Record<string, unknown>;
  } catch {
    return {};
  }
}

function boundsFrom(value: unknown): Bounds | undefined {
  const { x, y, width, height } = Object(value) as Record<string, unknown>;
  if (!isPixels(width) || !isPixels(height) || width <= 0 || height <= 0) return undefined;
  return { ...(isPixels(x) && { x }), ...(isPixels(y) && { y }), width, height };
}

/** The browser accepts only 32-bit integers for the place and size of a window. */
const isPixels = (value: unknown): value is number =>
  typeof value === "number" && value === Math.trunc(value) && Math.abs(value) < 2 ** 31;

const flagFrom = (value: unknown) => (typeof value === "boolean" ? value : undefined);

function withoutAbsent(state: {
  readonly [Field in keyof WindowState]: WindowState[Field] | undefined;
}): WindowState {
  return Object.fromEntries(
    Object.entries(state).filter(([, value]) => value !== undefined),
  ) as WindowState;
}
