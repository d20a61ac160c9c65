/** Files that the user has added to the chat. They are sent with the next message. */
import type { LocalContextFileSchema } from "../../../src/contract/desktop-contract/files.ts";

export type LocalFile = typeof LocalContextFileSchema.Type;

const waiting: LocalFile[] = [];

export const attachToNextMessage = (file: LocalFile) => void waiting.push(file);

/** Returns the waiting files as parts of a message, and forgets them. */
export function takeAttachedFiles() {
  const items = waiting.splice(0).map(({ localHandle, displayName, sizeBytes }) => ({
    id: localHandle,
    type: "file",
    title: displayName,
    metadata: { id: localHandle, localHandle, fileName: displayName, fileSize: sizeBytes },
  }));
  return items.length === 0 ? [] : [{ type: "data-context" as const, data: { items } }];
}
