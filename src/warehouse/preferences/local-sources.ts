/**
 * Stores for which of an organisation's warehouse connections this desktop does work. Connections
 * that are not listed are enabled. These switches have replaced the single switch for auto-sync,
 * and the user sees a notice about the change.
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

/** Whether auto-sync is off and the user has not dismissed the notice yet. */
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
    // If a source has several entries, the map keeps the last one, at the position of the first.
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
