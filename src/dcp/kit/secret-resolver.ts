/** A read-only view of a fixed set of secrets, for code that is trusted with their values. */
import { Data, Effect } from "effect";

export interface DcpSecretResolver {
  /** Returns undefined for a key outside the set, without looking it up. */
  readonly get: (key: string) => Effect.Effect<string | undefined>;
  readonly require: (key: string) => Effect.Effect<string, MissingDcpSecretError>;
  readonly keys: () => string[];
  /** Returns the secrets that have a value. Looks them up one after another. */
  readonly toEnv: (keys?: readonly string[]) => Effect.Effect<Record<string, string>>;
}

export class MissingDcpSecretError extends Data.TaggedError("MissingDcpSecretError")<{
  readonly message: string;
  readonly key: string;
}> {}

export function createDcpSecretResolver(options: {
  readonly keys: readonly string[];
  readonly resolve: (key: string) => Effect.Effect<string | undefined>;
}): DcpSecretResolver {
  const known = new Set(options.keys);
  const get = (key: string) => (known.has(key) ? options.resolve(key) : Effect.succeed(undefined));
  return {
    get,
    require: (key) =>
      Effect.flatMap(get(key), (value) =>
        value
          ? Effect.succeed(value)
          : new MissingDcpSecretError({ message: `Missing DCP secret: ${key}`, key }),
      ),
    keys: () => [...known],
    toEnv: (keys = [...known]) =>
      Effect.gen(function* () {
        const found: Array<readonly [string, string]> = [];
        for (const key of keys) {
          const value = yield* get(key);
          if (value) found.push([key, value]);
        }
        return Object.fromEntries(found);
      }),
  };
}

/** Ignores entries whose value is empty or not a string. */
export function createDcpSecretResolverFromRecord(
  record: Readonly<Record<string, unknown>>,
): DcpSecretResolver {
  const values = new Map(
    Object.entries(record).filter(
      (entry): entry is [string, string] => typeof entry[1] === "string" && entry[1] !== "",
    ),
  );
  return createDcpSecretResolver({
    keys: [...values.keys()],
    resolve: (key) => Effect.succeed(values.get(key)),
  });
}

/** @public */
export const emptyDcpSecretResolver = createDcpSecretResolverFromRecord({});
