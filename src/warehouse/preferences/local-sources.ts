/**
 * Which of an organisation's warehouse connections this desktop works for. One that is not listed counts
 * as enabled. These switches succeed the single one for auto-sync; the user is shown a notice about that.
 */
import { Schema } from "effect";
import {
  LocalDesktopSource,
  type LocalDesktopSourceState,
  type LocalDesktopSourceStateSetInputSchema,
} from "../../contract/desktop-contract/preferences.ts";
import { isAutoSyncEnabled, setAutoSyncEnabled } from "./auto-sync.ts";
import { preferenceFile } from "./preference-file.ts";

type ReportedState = typeof LocalDesktopSourceState.Type;

const file = preferenceFile({
  name: "local-desktop-source-state",
  normalize: ({ sources, legacyAutoSyncMigrationDismissed }) => ({
    sources: Array.isArray(sources) ? sources.filter(Schema.is(LocalDesktopSource)) : [],
    legacyAutoSyncMigrationDismissed: legacyAutoSyncMigrationDismissed === true,
  }),
});

export function getLocalDesktopSourceState(): ReportedState {
  return { ...file.read(), legacyAutoSyncPaused: isLegacyAutoSyncPaused() };
}

export function isLocalDesktopSourceEnabled(orgId: string, databaseConfigId: string): boolean {
  const key = keyOf({ orgId, databaseConfigId });
  return file.read().sources.find((source) => keyOf(source) === key)?.enabled ?? true;
}

/** Auto-sync is off, and the user has not yet dismissed the notice. */
export function isLegacyAutoSyncPaused(): boolean {
  return !file.read().legacyAutoSyncMigrationDismissed && !isAutoSyncEnabled();
}

export function setLocalDesktopSourceEnabled({
  orgId,
  databaseConfigId,
  enabled,
}: typeof LocalDesktopSourceStateSetInputSchema.Type): Promise<void> {
  return file.update((state) => {
    const changed = { orgId, databaseConfigId, enabled, updatedAt: new Date().toISOString() };
    // Of several entries for one source, a map keeps the last at the place of the first.
    const sources = new Map([...state.sources, changed].map((source) => [keyOf(source), source]));
    return { ...state, sources: [...sources.values()] };
  });
}

export async function dismissLegacyAutoSyncMigration(): Promise<void> {
  await setAutoSyncEnabled(true);
  await file.update((state) => ({ ...state, legacyAutoSyncMigrationDismissed: true }));
}

export function onLocalDesktopSourceStateChange(
  listener: (state: ReportedState) => void,
): () => void {
  return file.onChange(() => listener(getLocalDesktopSourceState()));
}

function keyOf(source: { readonly orgId: string; readonly databaseConfigId: string }): string {
  return JSON.stringify([source.orgId, source.databaseConfigId]);
}
