/** Stores whether the user has forbidden warehouse sign-ins to open the browser. */
import { preferenceFile } from "./preference-file.ts";

const file = preferenceFile({
  name: "external-auth-browser-pref",
  normalize: (stored) => ({ suppressed: stored["suppressed"] === true }),
  onLoaded: (path, { suppressed }) =>
    console.info("[external-auth-browser-pref] Loaded preference", { path, suppressed }),
});

export function isExternalAuthBrowserSuppressed(): boolean {
  return file.read().suppressed;
}

/** `source` says in the log who changed the setting. */
export async function setExternalAuthBrowserSuppressed(
  suppressed: boolean,
  source = "internal",
): Promise<void> {
  let previous = false;
  await file.update((stored) => {
    previous = stored.suppressed;
    return { suppressed };
  });
  console.info("[external-auth-browser-pref] Preference changed", {
    path: file.path(),
    previous,
    next: suppressed,
    source,
  });
}

export function onExternalAuthBrowserSuppressedChange(
  listener: (suppressed: boolean) => void,
): () => void {
  return file.onChange(({ suppressed }) => listener(suppressed));
}
