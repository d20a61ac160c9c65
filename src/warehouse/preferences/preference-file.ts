/**
 * A small JSON file in the user's data folder, read once and kept in memory. Changes run one after the
 * other, each from the result of the one before, and a crash leaves the old or the new file, never half.
 */
import { readFileIfPresent } from "../../base/read-file-if-present.ts";
import { replaceFile } from "../../base/replace-file.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { userDataPath } from "../application.ts";

export interface PreferenceFile<Value> {
  path(): string;
  /** Never fails: what cannot be read counts as the default. */
  read(): Value;
  /** Completes when the file is written and the listeners are told. A failed write changes nothing. */
  update(change: (previous: Value) => Value): Promise<void>;
  onChange(listener: (value: Value) => void): () => void;
}

export interface PreferenceOptions<Value> {
  /** Of the file, without ".json". It is the tag of its log lines too. */
  readonly name: string;
  /** Makes a value of whatever the file holds, and the default of an empty record. */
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
      const listener = { hear }; // the same function may listen twice
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
