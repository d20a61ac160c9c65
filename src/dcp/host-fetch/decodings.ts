/**
 * Decodes texts, so that secrets can be found behind percent escapes, JSON escapes, HTML entities
 * and base64. The results are only for searching: they have one character for each UTF-8 byte, and
 * a space for each "+". In this form, decoding stays fast even if a hostile server escapes every
 * character of a long text.
 */
import { Buffer } from "node:buffer";
import { entityAt, HEX_DIGITS } from "./html-entities.ts";

/** Enough for three layers of percent escapes inside a JSON string. */
const ROUNDS = 4;

const code = (character: string) => character.charCodeAt(0);
const [PERCENT, BACKSLASH, PLUS, BLANK, U] = [0x25, 0x5c, 0x2b, 0x20, 0x75] as const;
const [AMPERSAND, SEMICOLON] = [0x26, 0x3b] as const;
const JSON_ESCAPES = new Map(
  '"\\/bfnrt'.split("").map((letter) => [code(letter), code(JSON.parse(`"\\${letter}"`))]),
);
/**
 * The characters of base64 and base64url. A space was a "+" before decoding, and long base64 can
 * have line breaks.
 */
const BASE64_CHARACTERS = byteSet((character) => /[\w+/ \r\n-]/.test(character));

/** Converts a text to the form of the decoded texts, so that it can be found in them. */
export function searchableForm(text: string): string {
  return Buffer.from(text.replaceAll("+", " ")).toString("latin1");
}

/** Yields the text after each round of decoding, until a round finds nothing to decode. */
export function* decodings(text: string): Generator<string, undefined> {
  if (!/[%+\\&]/.test(text)) return;
  let bytes = Buffer.from(text);
  for (let round = 0; round < ROUNDS; round++) {
    const length = decodeInPlace(bytes);
    if (round > 0 && length === bytes.length) return;
    bytes = bytes.subarray(0, length);
    yield bytes.toString("latin1");
  }
}

/**
 * Returns a function that decodes all parts of a text that could be base64. The function keeps only
 * results that are readable and long enough to contain one of the values. It decodes these further.
 */
export function base64Decoder(values: readonly string[]): (text: string) => string[] {
  const shortest = Math.min(...values.map(({ length }) => length));
  const held = searchableForm(values.join(""));
  const readable = byteSet((character) => /[ -~]/.test(character) || held.includes(character));
  return (text) => {
    const runs = longStretches(text, BASE64_CHARACTERS, Math.floor((shortest * 4) / 3));
    if (runs.length === 0) return [];
    const digits = base64Digits(runs.join(""));
    // Base64 has groups of four digits. Where they start is unknown, so all offsets are tried.
    const stretches = [0, 1, 2, 3].flatMap((start) => {
      const bytes = Buffer.from(digits.slice(start), "base64");
      return longStretches(bytes.toString("latin1"), readable, shortest);
    });
    if (stretches.length === 0) return [];
    const found = Buffer.from(stretches.join("\n"), "latin1").toString();
    return [searchableForm(found), ...decodings(found)];
  };
}

/**
 * Removes line breaks, and turns spaces back into "+". A regular expression would be several times
 * slower for a text that has many of them.
 */
function base64Digits(run: string): string {
  const bytes = Buffer.from(run, "latin1");
  let length = 0;
  for (let at = 0; at < bytes.length; at++) {
    if (bytes[at]! >= BLANK) bytes[length++] = bytes[at] === BLANK ? PLUS : bytes[at]!;
  }
  return bytes.toString("latin1", 0, length);
}

function byteSet(isMember: (character: string) => boolean): Uint8Array {
  return Uint8Array.from({ length: 256 }, (_, byte) => Number(isMember(String.fromCharCode(byte))));
}

/**
 * Returns the parts of a text that consist only of `members` and have at least `shortest`
 * characters. Checks each possible part from its end, which allows skipping most of the text.
 */
function longStretches(text: string, members: Uint8Array, shortest: number): string[] {
  const stretches: string[] = [];
  for (let start = 0, at; start + shortest <= text.length; start = at + 1) {
    at = start + shortest - 1;
    while (at >= start && members[text.charCodeAt(at)]) at--;
    if (at >= start) continue;
    at = start + shortest;
    while (at < text.length && members[text.charCodeAt(at)]) at++;
    stretches.push(text.slice(start, at));
  }
  return stretches;
}

/** Decodes all escapes within the buffer, and returns the new length. */
function decodeInPlace(bytes: Buffer): number {
  let length = 0;
  for (let at = 0; at < bytes.length; at++) {
    let byte = bytes[at]!;
    if (byte === PERCENT) {
      const escaped = hexAt(bytes, at + 1, 2);
      if (escaped >= 0) {
        byte = escaped;
        at += 2;
      }
    } else if (byte === BACKSLASH) {
      const unit = unicodeEscapeAt(bytes, at);
      const simple = JSON_ESCAPES.get(bytes[at + 1] ?? 0);
      if (unit >= 0x80) {
        const next = unit >> 10 === 0x36 ? unicodeEscapeAt(bytes, at + 6) : Number.NaN;
        const isPair = next >> 10 === 0x37;
        length += bytes.write(
          isPair ? String.fromCharCode(unit, next) : String.fromCharCode(unit),
          length,
        );
        at += isPair ? 11 : 5;
        continue;
      } else if (unit >= 0) {
        byte = unit;
        at += 5;
      } else if (simple !== undefined) {
        byte = simple;
        at += 1;
      }
    } else if (byte === AMPERSAND) {
      const point = entityAt(bytes, at);
      if (point >= 0) {
        while (bytes[at] !== SEMICOLON) at++;
        if (point >= 0x80) {
          length += bytes.write(String.fromCodePoint(point), length);
          continue;
        }
        byte = point;
      }
    }
    bytes[length++] = byte === PLUS ? BLANK : byte;
  }
  return length;
}

/** Returns NaN if there is no such escape at this position. */
function unicodeEscapeAt(bytes: Buffer, at: number): number {
  return bytes[at] === BACKSLASH && bytes[at + 1] === U ? hexAt(bytes, at + 2, 4) : Number.NaN;
}

function hexAt(bytes: Buffer, at: number, digits: number): number {
  let value = 0;
  for (let index = at; index < at + digits; index++) {
    value = value * 16 + HEX_DIGITS[bytes[index] ?? 0]!;
  }
  return value;
}
