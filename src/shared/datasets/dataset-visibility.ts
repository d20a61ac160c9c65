/**
 * Decides which datasets of a warehouse connection are visible in the workspace. The connection's
 * policy has patterns for schema names and for table names. A dataset is visible if the policy
 * includes both its schema and its table.
 */
import { Either, Schema } from "effect";
import { errorMessage } from "../../base/error-cause.ts";

const PatternLists = Schema.Struct({
  /** Without this list every name is included. An empty list includes none. */
  includes: Schema.optional(Schema.Array(Schema.String)),
  excludes: Schema.optional(Schema.Array(Schema.String)),
});

export const DatasetVisibilityPolicy = Schema.Struct({
  syntax: Schema.optionalWith(Schema.Literal("glob", "regex"), { default: () => "regex" }),
  schema: Schema.optional(PatternLists),
  dataset: Schema.optional(PatternLists),
});
export type DatasetVisibilityPolicy = typeof DatasetVisibilityPolicy.Type;

export type DatasetVisibility = "public" | "hidden";

export interface InvalidPattern {
  readonly level: "schema" | "dataset";
  readonly list: "includes" | "excludes";
  readonly pattern: string;
  readonly reason: string;
}

type NameTest = (name: string) => boolean;
export interface DatasetFilter {
  readonly schema: NameTest;
  readonly dataset: NameTest;
}

const MAX_GLOB_LENGTH = 200;

export function resolveDatasetVisibility(input: {
  readonly datasetName: string;
  readonly currentAccess: string | null;
  /** The stored policy, which may be invalid. */
  readonly rawPolicy: unknown;
  readonly whenNoRule: DatasetVisibility;
}): DatasetVisibility {
  const { datasetName, currentAccess, rawPolicy, whenNoRule } = input;
  if (rawPolicy === null || rawPolicy === undefined) {
    return whenNoRule;
  }
  const policy = Schema.decodeUnknownEither(DatasetVisibilityPolicy)(rawPolicy);
  const compiled = Either.isRight(policy) && compileDatasetVisibilityPolicy(policy.right);
  if (compiled && compiled.ok) {
    return admitDataset(compiled.filter, datasetName).admitted ? "public" : "hidden";
  }
  // A broken policy does not change the visibility that a dataset already has.
  if (currentAccess === null) {
    return whenNoRule;
  }
  return currentAccess === "hidden" ? "hidden" : "public";
}

/** One invalid pattern makes the whole policy invalid. Returns all invalid patterns. */
export function compileDatasetVisibilityPolicy(
  policy: DatasetVisibilityPolicy,
):
  | { readonly ok: true; readonly filter: DatasetFilter }
  | { readonly ok: false; readonly invalid: readonly InvalidPattern[] } {
  const invalid: InvalidPattern[] = [];
  const compileList = (level: "schema" | "dataset", list: "includes" | "excludes") =>
    policy[level]?.[list]?.flatMap((pattern) => {
      const compiled = policy.syntax === "glob" ? compileGlob(pattern) : compileRegex(pattern);
      if (Either.isRight(compiled)) {
        return [compiled.right];
      }
      invalid.push({ level, list, pattern, reason: compiled.left });
      return [];
    });
  const compileLevel = (level: "schema" | "dataset"): NameTest => {
    const includes = compileList(level, "includes");
    const excludes = compileList(level, "excludes");
    return (name) =>
      !excludes?.some((matches) => matches(name)) &&
      (includes === undefined || includes.some((matches) => matches(name)));
  };
  const filter = { schema: compileLevel("schema"), dataset: compileLevel("dataset") };
  return invalid.length === 0 ? { ok: true, filter } : { ok: false, invalid };
}

/** A name without a dot is a table in the schema with the empty name. */
export function admitDataset(
  filter: DatasetFilter,
  datasetName: string,
):
  | { readonly admitted: true }
  | { readonly admitted: false; readonly rejectedBy: "schema" | "dataset" } {
  const dot = datasetName.indexOf(".");
  if (!filter.schema(datasetName.slice(0, Math.max(dot, 0)))) {
    return { admitted: false, rejectedBy: "schema" };
  }
  return filter.dataset(datasetName.slice(dot + 1))
    ? { admitted: true }
    : { admitted: false, rejectedBy: "dataset" };
}

function compileGlob(pattern: string): Either.Either<NameTest, string> {
  if (pattern.length > MAX_GLOB_LENGTH) {
    return Either.left(`Pattern is longer than ${MAX_GLOB_LENGTH} characters.`);
  }
  return pattern.includes("?")
    ? Either.left("Only * is supported as a wildcard; ? is not.")
    : Either.right((name) => globMatches(pattern, name));
}

/**
 * Whether the whole name matches. `*` stands for any characters, every other character for itself.
 * Does not use a regular expression, which could take exponential time when there are many `*`.
 */
export function globMatches(pattern: string, name: string): boolean {
  const [start = "", ...rest] = pattern.split("*");
  const end = rest.pop();
  if (end === undefined) {
    return name === pattern;
  }
  if (name.length < start.length + end.length || !name.startsWith(start) || !name.endsWith(end)) {
    return false;
  }
  const middle = name.slice(start.length, name.length - end.length);
  let from = 0;
  return rest.every((part) => {
    const at = middle.indexOf(part, from);
    from = at + part.length;
    return at !== -1;
  });
}

function compileRegex(pattern: string): Either.Either<NameTest, string> {
  return Either.try({
    try: () => {
      // Compile the pattern alone first. Inside the group below, an unpaired parenthesis could
      // close the group and escape its anchors.
      new RegExp(pattern);
      const whole = new RegExp(`^(?:${pattern})$`);
      return (name) => whole.test(name);
    },
    catch: errorMessage,
  });
}
