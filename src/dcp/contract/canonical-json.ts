/**
 * Writes equal values as equal texts: members sorted by name, no white space. Fingerprints, preview
 * tokens and digests are computed from these texts, so they must not depend on the machine's
 * language.
 */

/** Compares names in alphabetical order: "alpha" before "Zeta", and "ab" before "aB". */
export function compareNames(a: string, b: string): number {
  // The collator treats some names as equal, such as those that differ in an invisible character.
  return collator.compare(a, b) || Number(a > b) - Number(a < b);
}

// Without a fixed language, the collator would use the machine's.
const collator = new Intl.Collator("en");

/** Writes a missing member as the word `undefined`, and a missing list element as empty text. */
export function canonicalJson(value: unknown): string {
  return write(value, { member: "undefined", element: "" });
}

/** Writes missing values as null. The tokens of update previews are computed from this text. */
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

/** Functions and symbols have no JSON text, so they count as absent too. */
function isAbsent(value: unknown): boolean {
  return value === undefined || typeof value === "function" || typeof value === "symbol";
}
