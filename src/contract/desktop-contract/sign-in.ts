/** Records for the sign-in and the sync, and for small messages from the page. */
import { Schema } from "effect";
import { HttpUrlString, NonEmptyString, NonNegativeInt, TextList, TextOrNull } from "./fields.ts";

const OptionalUrl = Schema.optional(HttpUrlString);

export const ZeroAuthInputSchema = Schema.Struct({
  userId: NonEmptyString,
  orgId: NonEmptyString,
  clerkToken: NonEmptyString,
  apiBaseUrl: HttpUrlString,
  zeroCacheUrl: HttpUrlString,
  queryURL: OptionalUrl,
  mutateURL: OptionalUrl,
});

/** The message is the identity token itself, not a record. */
export const ClerkTokenSchema = NonEmptyString;
export const ClerkTokenResponseSchema = TextOrNull;

export const PiHarnessFlagSchema = Schema.Struct({ enabled: Schema.Boolean });

export const DesktopDeveloperToolsAccessSchema = Schema.Struct({
  enabled: Schema.Boolean,
  email: Schema.NullOr(Schema.String),
});

export const DesktopNotificationSchema = Schema.Struct({
  title: NonEmptyString,
  body: Schema.NullOr(Schema.String),
  actionUrl: TextOrNull,
});

export const AppBadgeCountSchema = Schema.Struct({ count: NonNegativeInt });

export const DesktopBridgeMetaSchema = Schema.Struct({
  apiVersion: NonNegativeInt,
  capabilities: TextList,
  desktopAuthCallbackProtocolVersion: Schema.optional(NonNegativeInt),
});
