/** The parts of a chat message that carry context, and how each kind is recognised. */
import { Option, Schema } from "effect";
import { list, optional } from "../../agent-rpc/records/fields.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { ContextItem, type ContextItemType } from "./context-items.ts";

const dataPart = <Type extends string, Data extends Schema.Schema.Any>(type: Type, data: Data) =>
  Schema.Struct({ type: Schema.Literal(type), data });

/** What the user attached. The items are not validated; one may even be null. */
export interface ContextPart {
  readonly type: "data-context";
  readonly data: { readonly items: readonly unknown[] };
}

export function isContextPart(part: unknown): part is ContextPart {
  return listOfPart(part, "data-context", "items") !== undefined;
}

/**
 * Returns the list in `part.data[field]` if the part has this type. The list's elements are not
 * checked.
 */
export function listOfPart(
  part: unknown,
  type: string,
  field: string,
): readonly unknown[] | undefined {
  if (!isPlainRecord(part) || part["type"] !== type || !isPlainRecord(part["data"])) return;
  const value = part["data"][field];
  return Array.isArray(value) ? value : undefined;
}

const PAGE_TYPES: ReadonlySet<ContextItemType> = new Set([
  "report",
  "artifact",
  "metric",
  "dataset",
  "automation",
  "project",
]);

/** The page that was open when the user sent the message. */
export const ViewingContext = Schema.Struct({
  pathname: Schema.String.pipe(Schema.startsWith("/"), Schema.maxLength(2_048)),
  items: list(
    ContextItem.pipe(
      Schema.filter(
        ({ type }) => PAGE_TYPES.has(type) || "Viewing context must reference a supported page.",
      ),
    ),
  ),
});
export type ViewingContext = typeof ViewingContext.Type;

export const isViewingContextPart = Schema.is(dataPart("data-viewing-context", ViewingContext));

export const isProjectContextPart = Schema.is(
  dataPart("data-project-context", Schema.Struct({ description: Schema.String })),
);

export const SlackHandoffRequest = Schema.Struct({
  messageTs: Schema.String,
  senderId: optional(Schema.String),
  steerMessageId: optional(Schema.String),
});

/** The Slack thread that started or continues this chat. */
export const SlackHandoff = Schema.Struct({
  version: Schema.Literal(1),
  kind: Schema.Literal(
    "mention",
    "direct-message",
    "group-direct-message",
    "team-mention",
    "reaction",
    "follow-up",
  ),
  channelId: Schema.String,
  threadTs: Schema.String,
  messageTs: Schema.String,
  /** Several messages that arrived while the agent worked. */
  requests: optional(list(SlackHandoffRequest)),
  /** The name of the emoji, without colons. */
  reaction: optional(Schema.String),
  conversationKind: optional(Schema.Literal("direct-message", "group-direct-message")),
  senderHandle: optional(Schema.String),
  channelLabel: optional(Schema.String),
  workspaceUrl: optional(Schema.String),
  channelIsPrivate: optional(Schema.Boolean),
  openingMessage: optional(
    Schema.Struct({
      messageTs: Schema.String,
      text: Schema.String,
      senderHandle: optional(Schema.String),
    }),
  ),
});
export type SlackHandoff = typeof SlackHandoff.Type;

const decodeSlackHandoffPart = Schema.decodeUnknownOption(
  dataPart("data-slack-handoff", SlackHandoff),
);

/** Returns the first valid Slack handoff among the parts. */
export function findSlackHandoff(parts: readonly unknown[]): SlackHandoff | undefined {
  const found = Option.firstSomeOf(parts.map((part) => decodeSlackHandoffPart(part)));
  return Option.getOrUndefined(found)?.data;
}
