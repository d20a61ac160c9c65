/**
 * Keeps preferences in a small JSON file in the user's data folder, and in memory. Concurrent
 * changes run one after the other, so that none is lost. After a crash the file is either the old
 * or the new one, never half written.
 */
import { readFileIfPresent } from "../../base/read-file-if-present.ts";
import { replaceFile } from "../../base/replace-file.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { userDataPath } from "../application.ts";

export interface PreferenceFile<Value> {
  path(): string;
  /** Returns the default if the file cannot be read. Never throws. */
  read(): Value;
  /** Resolves after writing the file and calling the listeners. A failed write changes nothing. */
  update(change: (previous: Value) => Value): Promise<void>;
  onChange(listener: (value: Value) => void): () => void;
}

export interface PreferenceOptions<Value> {
  /** The name of the file without ".json". It is also the tag of its log lines. */
  readonly name: string;
  /** Turns the file's content, whatever it is, into a valid value. For `{}` that is the default. */
  readonly normalize: (stored: Readonly<Record<string, unknown>>) => Value;
  readonly onLoaded?: (path: string, value: Value) => void;
}

export function preferenceFile<Value>(options: PreferenceOptions<Value>): PreferenceFile<Value> {
  const { name, normalize, onLoaded } = options;
  const listeners = new Set<{ readonly hear: (value: Value) => void }>();
  let copy: { readonly path: string; readonly value: Value } | undefined;
  let changes = Promise.resolve();

  const currentPath = () => userDataPath(`${name}.json`);
  const load = (path: string): Value => {
    try {
      const bytes = readFileIfPresent(path);
      if (bytes === undefined) return normalize({});
      const stored: unknown = JSON.parse(bytes.toString());
      const value = normalize(isPlainRecord(stored) ? stored : {});
      onLoaded?.(path, value);
      return value;
    } catch (error) {
      console.warn(`[${name}] Failed to read preference, using default`, { path, error });
      return normalize({});
    }
  };
  const readAt = (path: string): Value => {
    if (copy?.path !== path) copy = { path, value: load(path) };
    return copy.value;
  };

  return {
    path: currentPath,
    read: () => readAt(currentPath()),
    update(change) {
      const path = currentPath();
      const changed = changes.then(async () => {
        const value = change(readAt(path));
        await replaceFile(path, JSON.stringify(value, null, 2));
        copy = { path, value };
        for (const { hear } of listeners) hear(value);
      });
      changes = changed.catch(() => {});
      return changed;
    },
    onChange(hear) {
      const listener = { hear }; // a new object, because the same function may be registered twice
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
