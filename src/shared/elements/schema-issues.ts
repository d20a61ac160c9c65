/** Formats the issues of a failed schema decoding as one line, for the author of the value. */
import { ParseResult } from "effect";

const MAX_PLACES = 5;

/**
 * Reports only the deepest issues. The issues above them only say that something inside is wrong.
 */
export function formatSchemaIssues(error: ParseResult.ParseError): string {
  const issues = ParseResult.ArrayFormatter.formatErrorSync(error);
  const parents = new Set(
    issues.flatMap(({ path }) => path.map((_key, depth) => placeText(path.slice(0, depth)))),
  );
  const messages = new Map<string, Set<string>>();
  for (const { path, message } of issues) {
    const place = placeText(path);
    if (!parents.has(place)) {
      messages.set(place, (messages.get(place) ?? new Set()).add(message));
    }
  }
  const lines = Array.from(messages, ([place, said]) => {
    const text = mergeExpectations([...said]);
    return place === "" ? text : `${place}: ${text}`;
  });
  const more = lines.length - MAX_PLACES;
  return [...lines.slice(0, MAX_PLACES), ...(more > 0 ? [`and ${more} more`] : [])].join("; ");
}

function placeText(path: readonly PropertyKey[]): string {
  return path
    .map((key, index) =>
      typeof key === "number" ? `[${key}]` : `${index === 0 ? "" : "."}${String(key)}`,
    )
    .join("");
}

/** "Expected a, actual x" and "Expected b, actual x" become "Expected a | b, actual x". */
function mergeExpectations(messages: readonly string[]): string {
  const parts = messages.map((message) => /^Expected (.*?), actual (.*)$/s.exec(message));
  const actual = parts[0]?.[2];
  if (messages.length < 2 || parts.some((part) => part === null || part[2] !== actual)) {
    return messages.join("; ");
  }
  const expected = new Set(parts.map((part) => part![1]));
  return `Expected ${[...expected].join(" | ")}, actual ${actual}`;
}
