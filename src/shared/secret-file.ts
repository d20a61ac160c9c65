/**
 * One small file that is encrypted as a whole with the system's key store. Everything here is synchronous,
 * so that a change from reading to writing is one step that nothing else of the process can interrupt.
 */
import { mkdirSync, renameSync } from "node:fs";
import { dirname } from "node:path";
import type { SecretStorage } from "../platform/desktop.ts";
import { readFileIfPresent } from "./read-file-if-present.ts";
import { replaceFileSync } from "./replace-file.ts";

export interface SecretFile<Content> {
  /** Never fails. Undefined when there is no file, or none that can be read. */
  read(): Content | undefined;
  /** Replaces the whole file. One that cannot be read is kept under another name, not overwritten. */
  write(content: Content): void;
}

export interface SecretFileOptions<Content> {
  readonly path: string;
  readonly secretStorage: SecretStorage;
  /** Undefined for a text that is no such content. */
  readonly decode: (text: string) => Content | undefined;
  readonly encode: (content: Content) => string;
  /** Logged when the file cannot be read or decrypted. */
  readonly warning: string;
}

export function openSecretFile<Content>(options: SecretFileOptions<Content>): SecretFile<Content> {
  const { path, secretStorage, decode, encode, warning } = options;

  const readText = (): string | undefined => {
    mkdirSync(dirname(path), { recursive: true });
    const bytes = readFileIfPresent(path);
    return bytes && secretStorage.decrypt(bytes);
  };
  const isUnreadable = (): boolean => {
    try {
      const text = readText();
      return text !== undefined && decode(text) === undefined;
    } catch {
      return true;
    }
  };
  return {
    read() {
      let text: string | undefined;
      try {
        text = readText();
      } catch (error) {
        // Only the kind of error: its message could repeat what the file holds.
        console.warn(warning, { errorType: error instanceof Error ? error.name : typeof error });
      }
      return text === undefined ? undefined : decode(text);
    },
    write(content) {
      const bytes = secretStorage.encrypt(encode(content));
      if (isUnreadable()) renameSync(path, `${path}.unreadable-${Date.now()}`);
      replaceFileSync(path, bytes, 0o600);
    },
  };
}
