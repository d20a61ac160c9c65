/** Stores whether this desktop accepts work from the cloud. The default is yes. */
import { preferenceFile } from "./preference-file.ts";

const file = preferenceFile({
  name: "auto-sync-pref",
  normalize: (stored) => ({ autoSyncEnabled: stored["autoSyncEnabled"] !== false }),
});

export function isAutoSyncEnabled(): boolean {
  return file.read().autoSyncEnabled;
}

export function setAutoSyncEnabled(autoSyncEnabled: boolean): Promise<void> {
  return file.update(() => ({ autoSyncEnabled }));
}

export function onAutoSyncEnabledChange(listener: (enabled: boolean) => void): () => void {
  return file.onChange(({ autoSyncEnabled }) => listener(autoSyncEnabled));
}
