/**
 * Texts that are equal whenever two values are: members sorted by name, no white space.
 * Fingerprints, preview tokens and digests are made from them, so they must not depend on
 * the machine's language.
 */

/** The one order of names: "alpha" before "Zeta", "ab" before "aB". */
export function compareNames(a: string, b: string): number {
  // Different names can collate as equal, such as those that differ in an invisible character.
  return collator.compare(a, b) || Number(a > b) - Number(a < b);
}

// Without a fixed language, a collator sorts by that of the machine.
const collator = new Intl.Collator("en");

/** Writes an absent member as the bare word `undefined` and an absent list element as nothing. */
export function canonicalJson(value: unknown): string {
  return write(value, { member: "undefined", element: "" });
}

/** Writes whatever is absent as null. Preview tokens are made from this text. */
export function canonicalPreviewJson(value: unknown): string {
  return write(value, { member: "null", element: "null" });
}

interface AbsentTexts {
  readonly member: string;
  readonly element: string;
}

function write(value: unknown, absent: AbsentTexts): string {
  if (Array.isArray(value)) {
    const elements = Array.from(value, (element) =>
      isAbsent(element) ? absent.element : write(element, absent),
    );
    return `[${elements.join()}]`;
  }
  if (typeof value === "object" && value !== null) {
    const members = Object.entries(value)
      .toSorted(([a], [b]) => compareNames(a, b))
      .map(([name, member]) => `${JSON.stringify(name)}:${write(member, absent)}`);
    return `{${members.join()}}`;
  }
  return isAbsent(value) ? absent.member : JSON.stringify(value);
}

/** Functions and symbols have no JSON text either. */
function isAbsent(value: unknown): boolean {
  return value === undefined || typeof value === "function" || typeof value === "symbol";
}
