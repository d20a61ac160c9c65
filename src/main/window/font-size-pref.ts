/** Stores the default font size of pages. A change takes effect in the next window. */
import { join } from "node:path";
import { Schema } from "effect";
import { readFileIfPresent } from "../../base/read-file-if-present.ts";
import { replaceFileSync } from "../../base/replace-file.ts";
import { DesktopFontSizeSchema } from "../../contract/desktop-contract/preferences.ts";

export type DesktopFontSize = typeof DesktopFontSizeSchema.Type;
const DEFAULT_DESKTOP_FONT_SIZE: DesktopFontSize = 16;

const preferenceFile = (userData: string) => join(userData, "desktop-font-size-pref");
const isFontSize = Schema.is(DesktopFontSizeSchema);

/** Returns the default size if the file contains no valid one. */
export function readDesktopFontSizePref(userData: string): DesktopFontSize {
  try {
    const size = Number(readFileIfPresent(preferenceFile(userData))?.toString());
    return isFontSize(size) ? size : DEFAULT_DESKTOP_FONT_SIZE;
  } catch (error) {
    const { message } = error as Error;
    console.warn("[desktop-font-size-pref] Failed to read preference, using default", message);
    return DEFAULT_DESKTOP_FONT_SIZE;
  }
}

export function writeDesktopFontSizePref(userData: string, size: DesktopFontSize): void {
  replaceFileSync(preferenceFile(userData), String(size));
}
