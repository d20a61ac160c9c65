/*
 * Checks how secrets disappear from texts, nested values and errors, and how they are recognized
 * in a URL. Small helpers derive the encoded forms from one secret, and tables of cases pass them
 * to the redactor. A form that is itself a needle is replaced in place, while one that shows only
 * after decoding costs the whole text. The later tests cover copies, which must keep their
 * structure and error types, and the names reported for a redirect's URL.
 */
import { Buffer } from "node:buffer";
import { Cause, Data } from "effect";
import { describe, expect, it } from "vitest";
import { findSecretReferencesInUrl, redactSecretsDeep, redactSecretValues } from "./redaction.ts";
import type { DcpSecretReference } from "./requests.ts";

/**
 * The umlauts, the space and the signs are each changed by at least one of the encodings below. In
 * UTF-8 this is 15 bytes, which is above the minimum for embedded secrets and divides evenly into
 * five base64 groups.
 */
const secret = "pä ss/+&'wörd";
const user = "anna@shop.test";
const base64 = (text: string) => Buffer.from(text).toString("base64");
const reversed = (text: string) => Array.from(text).toReversed().join("");
const escaped = (text: string) => Buffer.from(text).toString("hex").replace(/../g, "%$&");

describe("redactSecretValues", () => {
  it.each([
    ["plain", secret],
    ["as a URI component", encodeURIComponent(secret)],
    ["with lower-case escapes", encodeURIComponent(secret).toLowerCase()],
    ["in a form", new URLSearchParams({ a: secret }).toString().slice(2)],
    ["fully escaped", escaped(secret)],
    ["in base64", base64(secret)],
    ["in base64url", Buffer.from(secret).toString("base64url")],
    ["as basic authorization", base64(`${user}:${secret}`)],
    ["in hex", Buffer.from(secret).toString("hex")],
    ["reversed", reversed(secret)],
    ["escaped, and reversed", reversed(encodeURIComponent(secret))],
    ["as credentials", `${secret}:${secret}`],
  ])("replaces a secret that is sent %s", (_, form) => {
    // Passing both values also creates the needles for their pairs. For the credentials case, the
    // secret joined to itself is one longer needle, so the result has a single marker instead of
    // two around a colon.
    expect(redactSecretValues(`a ${form}, b`, [user, secret])).toBe("a [REDACTED], b");
  });

  it.each([
    ["escaped twice", encodeURIComponent(encodeURIComponent(secret))],
    ["partly escaped", `${escaped("p")}${secret.slice(1)}`],
    ["in a form, and escaped", encodeURIComponent(new URLSearchParams({ a: secret }).toString())],
    ["in JSON with escaped slashes", secret.replace("/", String.raw`\/`)],
    ["in JSON of ASCII only", secret.replace("ä", String.raw`\u00E4`)],
    ["escaped, in JSON of ASCII only", encodeURI(secret).replaceAll("%", String.raw`\u0025`)],
    ["in an error page", secret.replace("&", "&amp;").replace("'", "&#039;")],
    ["in named entities", "p&auml; ss&sol;&plus;&amp;&apos;w&ouml;rd"],
    [
      "in numeric entities",
      secret.replace(/./g, (sign) => `&#x${sign.charCodeAt(0).toString(16)};`),
    ],
    ["in entities, in JSON that is safe for HTML", secret.replace("&", String.raw`\u0026amp;`)],
    ["reversed, and escaped", encodeURIComponent(reversed(secret))],
    ["reversed, in base64", base64(reversed(secret))],
    ["in JSON, in base64", base64(`{"key":"${secret.replace("ä", String.raw`\u00e4`)}"}`)],
    ["escaped, in base64 in a path", `/v1/${base64(`?key=${encodeURIComponent(secret)}`)}`],
    ["escaped, in escaped base64", escaped(base64(`>>>???${encodeURI(secret)}`))],
    ["in capitals, and escaped", encodeURIComponent(encodeURIComponent(secret)).toUpperCase()],
    ["in lines of base64", base64(`key: ${secret}`).replace(/.{8}/g, "$&\r\n")],
  ])("redacts the whole text if it contains a secret %s", (_, form) => {
    // A match in a decoded text has no known position in the original one, so the harmless "a "
    // and ", b" disappear as well.
    expect(redactSecretValues(`a ${form}, b`, [user, secret])).toBe("[REDACTED]");
  });

  // The three lengths shift the secret to each possible position within a base64 group. With "a",
  // 21 bytes become 28 characters: four for "a" and two secret bytes, 16 for the twelve bytes in
  // whole groups, which are redacted, and eight for the last secret byte and "&more". With "ab"
  // twelve characters remain at the end, with "abc" eight.
  it.each(["a", "ab", "abc"])(
    "finds a secret in the base64 of a text that starts with %s",
    (start) => {
      expect(redactSecretValues(base64(`${start}${secret}&more`), [secret])).toMatch(
        /^.{4}\[REDACTED\].{8,12}$/,
      );
    },
  );

  it.each(['a"b\nc', String.raw`%41\n"`, "key 🔑"])(
    "finds the secret %j in a JSON string",
    (value) => {
      // JSON.stringify leaves the emoji as it is, so its two surrogates are escaped here by hand.
      // Decoding has to join them again before the secret can match.
      const json = JSON.stringify({ value }).replace("🔑", String.raw`\ud83d\udd11`);
      expect(redactSecretValues(json, [value])).toBe("[REDACTED]");
    },
  );

  // In the first case, "abc" matches at 0 and "bcd1234" at 1. The longer match wins, so the "a"
  // before it stays, and the separate "abc" at the end gets its own marker. The 999 letters match
  // at one position after another, which exceeds the limit of 100 overlapping matches, so the
  // whole text is replaced.
  it.each([
    { text: "abcd1234 abc", values: ["abc", "bcd1234"], redacted: "a[REDACTED] [REDACTED]" },
    // begins like the long secret, but contains only the short one
    {
      text: "abcdefghijklmnopq",
      values: ["abcdefghijklmnopz", "abc"],
      redacted: "[REDACTED]defghijklmnopq",
    },
    { text: "0A1B2C3D4E", values: ["0a1b2c3d4e"], redacted: "[REDACTED]" },
    // "İ" becomes longer in lower case, and short secrets are found only in their own case
    { text: "İ 0A1B2C3D4E, Api", values: ["0a1b2c3d4e", "api"], redacted: "İ [REDACTED], Api" },
    // too many overlapping matches, and a secret that is part of "[REDACTED]"
    { text: "a".repeat(999), values: ["aaaaaaaa"], redacted: "[REDACTED]" },
    { text: "a RED b", values: ["RED"], redacted: "[REDACTED]" },
    { text: "100 % of a+b, %zz %ff", values: [secret], redacted: "100 % of a+b, %zz %ff" },
    {
      text: "&lt; &#x110000; &#; &no; &",
      values: [secret],
      redacted: "&lt; &#x110000; &#; &no; &",
    },
    // "a safe abc text" in base64, in which short secrets are not searched for
    { text: "YSJnEGYsTLYqZgJ4VBc4", values: ["abc", secret], redacted: "YSJnEGYsTLYqZgJ4VBc4" },
    { text: "a: b", values: ["", ""], redacted: "a: b" },
  ])("turns $text into $redacted if the secrets are $values", ({ text, values, redacted }) => {
    // In the case of two empty secrets, the text has a colon because their pair would be just ":".
    // Empty values are dropped before the pairs are built, so the text stays as it is.
    expect(redactSecretValues(text, values)).toBe(redacted);
  });
});

describe("redactSecretsDeep", () => {
  it("copies a value of any structure without its secrets", () => {
    const shared = { note: `by ${secret}` };
    const value: Record<string, unknown> = { list: [shared, shared, 1, null], [secret]: true };
    // The copy is registered before its members are visited. Otherwise this cycle would recurse
    // without end.
    value["self"] = value;
    const copy = redactSecretsDeep(value, [secret]) as typeof value & { list: unknown[] };
    expect(copy).toEqual({
      list: [{ note: "by [REDACTED]" }, { note: "by [REDACTED]" }, 1, null],
      "[REDACTED]": true,
      self: copy,
    });
    // An object that occurs twice is copied once, so both places must hold the same copy.
    expect(copy.list[0]).toBe(copy.list[1]);
    expect(shared.note).toContain(secret);
  });

  it("keeps the type of an error, but redacts its message, stack and causes", () => {
    class Refused extends Data.TaggedError("Refused")<{ message: string; cause: unknown }> {}
    const failure = new Refused({ message: `No ${secret}`, cause: new TypeError(secret) });
    const copy = redactSecretsDeep(failure, [secret]) as Refused;
    expect(copy).toBeInstanceOf(Refused);
    expect(copy).toMatchObject({ _tag: "Refused", message: "No [REDACTED]" });
    expect(copy.cause).toBeInstanceOf(TypeError);
    expect(copy.stack).toContain("No [REDACTED]");
    expect(`${copy.stack} ${(copy.cause as Error).stack}`).not.toContain(secret);

    const timeout = redactSecretsDeep(new DOMException(`No ${secret}`, "TimeoutError"), [secret]);
    expect(timeout).toMatchObject({ name: "TimeoutError", message: "No [REDACTED]" });
    // The properties of a frozen error cannot be redefined once they are copied with their
    // descriptors. So each value is redacted before it is defined, and the stack is defined only
    // once, after the others.
    expect(redactSecretsDeep(Object.freeze(new Error(secret)), [secret])).toMatchObject({
      message: "[REDACTED]",
    });

    // The copy must still be recognized and printed as a Cause, not just be free of the secret.
    const cause = redactSecretsDeep(Cause.fail(failure), [secret]);
    expect(Cause.isCause(cause) && Cause.pretty(cause)).not.toContain(secret);
  });
});

it("finds the secrets in the URL of a redirect", () => {
  const names = ["user", "password", "other"];
  const references = names.map((name): DcpSecretReference => ({
    _tag: "DcpSecretReference",
    name,
  }));
  const values = new Map([
    ["user", user],
    ["password", secret],
    ["other", "never sent"],
  ]);
  const found = (query: string) =>
    findSecretReferencesInUrl(new URL(`https://shop.test/?${query}`), references, values).map(
      ({ name }) => name,
    );
  expect(found("")).toEqual([]);
  expect(found(`key=${encodeURIComponent(encodeURIComponent(secret))}`)).toEqual(["password"]);
  // Only the ASCII letters are in capitals. The umlauts go back to lower case, so their escapes
  // are still %C3%A4 and %C3%B6 as in the secret. With at least 8 characters, it is found in any
  // case.
  expect(
    found(`key=${encodeURIComponent(secret.toUpperCase().replace("Ä", "ä").replace("Ö", "ö"))}`),
  ).toEqual(["password"]);
  // The user and the password are searched for as one text joined by a colon, and a match reports
  // both names.
  expect(found(`key=${encodeURIComponent(base64(`${user}:${secret}`))}`)).toEqual([
    "user",
    "password",
  ]);
});
