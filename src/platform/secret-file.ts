/**
 * A small file that is encrypted with the key in the system's keyring. All functions are
 * synchronous, so nothing else in this process can change the file between reading and writing.
 */
import { mkdirSync, renameSync } from "node:fs";
import { dirname } from "node:path";
import { readFileIfPresent } from "../base/read-file-if-present.ts";
import { replaceFileSync } from "../base/replace-file.ts";
import type { SecretStorage } from "./desktop.ts";

export interface SecretFile<Content> {
  /** Never fails. */
  read(): Content;
  /** Replaces the whole file. If the old one cannot be read, it is renamed and not overwritten. */
  update(change: (content: Content) => Content): void;
}

export interface SecretFileOptions<Content> {
  readonly path: string;
  readonly secretStorage: SecretStorage;
  /** The content if there is no file, or none that can be read. */
  readonly empty: Content;
  /** Returns undefined if the text is not valid. */
  readonly decode: (text: string) => Content | undefined;
  readonly encode: (content: Content) => string;
  /** Logged when the file cannot be read or decrypted. */
  readonly warning: string;
}

export function openSecretFile<Content>(options: SecretFileOptions<Content>): SecretFile<Content> {
  const { path, secretStorage, empty, decode, encode, warning } = options;

  const load = (): { readonly content: Content; readonly isUnreadable: boolean } => {
    try {
      mkdirSync(dirname(path), { recursive: true });
      const bytes = readFileIfPresent(path);
      if (bytes === undefined) return { content: empty, isUnreadable: false };
      const content = decode(secretStorage.decrypt(bytes));
      return { content: content ?? empty, isUnreadable: content === undefined };
    } catch (error) {
      // Logs only the kind of error, because its message could quote the file's content.
      console.warn(warning, { errorType: error instanceof Error ? error.name : typeof error });
      return { content: empty, isUnreadable: true };
    }
  };
  return {
    read: () => load().content,
    update(change) {
      const { content, isUnreadable } = load();
      const bytes = secretStorage.encrypt(encode(change(content)));
      if (isUnreadable) renameSync(path, `${path}.unreadable-${Date.now()}`);
      replaceFileSync(path, bytes, 0o600);
    },
  };
}
