/** Measures how long redacting the largest possible answer blocks the main process. */
import { createHash } from "node:crypto";
import { median } from "../../base/testing/median.ts";
import { redactSecretsDeep, redactSecretValues } from "./redaction.ts";
import { MAX_RESPONSE_BODY_BYTES } from "./requests.ts";

const AIM_MS = 700;

const digest = (text: string) => createHash("sha256").update(text).digest("base64");
/**
 * Each value has 44 characters, enough to be matched in any case and to add the forms for longer
 * encoded texts, so the search gets its full set of needles.
 */
const secrets = Array.from({ length: 10 }, (_, index) => digest(`secret ${index}`));

function rows(note: (index: number) => string): object[] {
  const row = (id: number) => ({
    id,
    name: `Customer ${id}`,
    token: digest(`${id}`),
    note: note(id),
  });
  // The sample id has six digits, so shorter ids give slightly smaller rows. Array.from drops the
  // fraction of the count.
  const count = MAX_RESPONSE_BODY_BYTES / JSON.stringify(row(100_000)).length;
  return Array.from({ length: count }, (_, index) => row(index));
}

const answers = {
  "plain text": rows(() => "delivered"),
  "URLs and time zones": rows((id) => `https://shop.test/${id}?q=a%20b 2026-05-01T00:00:00+02:00`),
  "a secret in every row": rows((id) => `key ${secrets[id % 10]}`),
};

for (const [name, answer] of Object.entries(answers)) {
  const text = JSON.stringify(answer);
  measure(`${name}, as text`, () => redactSecretValues(text, secrets));
  measure(`${name}, as ${answer.length} rows`, () => redactSecretsDeep(answer, secrets));
}

const ordinary = JSON.stringify(answers["URLs and time zones"]);
const ordinaryMs = measure("ordinary JSON again", () => redactSecretValues(ordinary, secrets));
// Texts that a hostile server could send to slow down the search.
for (const piece of [
  "%2525252B+a",
  String.raw`\\\\\\\\u00e4%25252541+`,
  String.raw`\u00e4`,
  "&amp;amp;amp;#228;&auml;&abcdefghijk",
  btoa("%2525252B+ab"),
  secrets[0]!.slice(0, 16),
  secrets[0]!.slice(0, -1),
]) {
  // Like Array.from, repeat drops the fraction. The 16-character slice is as long as the
  // beginnings in the regular expression, so each repetition is a candidate that must then be
  // compared in the needle tree.
  const text = piece.repeat(MAX_RESPONSE_BODY_BYTES / piece.length);
  measure(`nothing but ${piece}`, () => redactSecretValues(text, secrets), 2 * ordinaryMs);
}

function measure(name: string, run: () => unknown, aimMs = AIM_MS): number {
  // Every run creates a new redactor, so the times include building the needles and compiling the
  // expressions. The aim is only printed beside the median, and missing it fails nothing.
  const times = Array.from({ length: 5 }, () => {
    const startedAt = performance.now();
    run();
    return performance.now() - startedAt;
  });
  const medianMs = median(times);
  console.log(`${name}: ${medianMs.toFixed(0)} ms (aim: ${aimMs.toFixed(0)} ms)`);
  return medianMs;
}
