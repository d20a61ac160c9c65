/** Preferences that the window shows and changes. */
import { Schema } from "effect";
import { NonEmptyString } from "./fields.ts";

export const AutoSyncPrefSchema = Schema.Struct({ autoSyncEnabled: Schema.Boolean });

export const LocalDesktopSource = Schema.Struct({
  orgId: NonEmptyString,
  databaseConfigId: NonEmptyString,
  enabled: Schema.Boolean,
  updatedAt: NonEmptyString,
});

export const LocalDesktopSourceState = Schema.Struct({
  sources: Schema.Array(LocalDesktopSource),
  legacyAutoSyncPaused: Schema.Boolean,
  legacyAutoSyncMigrationDismissed: Schema.Boolean,
});

export const LocalDesktopSourceStateSetInputSchema = Schema.Struct({
  orgId: NonEmptyString,
  databaseConfigId: NonEmptyString,
  enabled: Schema.Boolean,
});

export const ExternalAuthBrowserPrefSchema = Schema.Struct({ suppressed: Schema.Boolean });

export const DesktopFontSizeSchema = Schema.Literal(16, 18, 20);

export const DesktopFontSizePrefStateSchema = Schema.Struct({
  defaultFontSize: DesktopFontSizeSchema,
  appliedDefaultFontSize: DesktopFontSizeSchema,
});

export const DesktopFontSizePrefSetInputSchema = Schema.Struct({
  defaultFontSize: DesktopFontSizeSchema,
});
