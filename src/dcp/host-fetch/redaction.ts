/**
 * Removes secret values from whatever goes back to a plugin, in every encoding in which a server
 * or a URL may hold them. It runs on the event loop of the main process, over answers of up to
 * ten megabytes, so one regular expression searches for all forms at once.
 */
import { Buffer } from "node:buffer";
import { isNativeError } from "node:util/types";
import { Cause } from "effect";
import { base64Decoder, comparable, decodings } from "./decodings.ts";
import { mergeSecretReferences, type SecretValues } from "./render.ts";
import type { DcpSecretReference } from "./requests.ts";

const MARKER = "[REDACTED]";
const BEGINNING_LENGTH = 16;
/** Pieces of a shorter secret would be found in other data by chance. */
const SHORTEST_EMBEDDED_BYTES = 8;

export interface SecretRedactor {
  readonly redactText: (text: string) => string;
  /** Copies a value of any shape, with every text inside redacted. */
  readonly redactDeep: (value: unknown) => unknown;
}

/** Worth keeping while the secrets stay the same: with many of them, its making takes time. */
export function createSecretRedactor(values: readonly string[]): SecretRedactor {
  const secrets = [...new Set(values)].filter(Boolean);
  const longSecrets = secrets.filter(
    (value) => Buffer.byteLength(value) >= SHORTEST_EMBEDDED_BYTES,
  );
  const needles = secretNeedles(secrets, longSecrets);
  const findNeedle = needleFinder(needles);
  const findDecoded = needleFinder(decodedForms([...needles]));
  const isInBase64 = base64Search(longSecrets);
  const isHidden = (text: string) => {
    let plainest = text;
    for (plainest of decodings(text)) if (findDecoded(plainest, 0) !== undefined) return true;
    return isInBase64(plainest);
  };
  const redactText = (text: string) => {
    if (needles.size === 0) return text;
    const redacted = replaceNeedles(text, findNeedle, needles);
    // What is still there was encoded in another way or several times, or the marker itself holds it.
    const isLeft =
      (redacted !== text && findNeedle(redacted, 0) !== undefined) || isHidden(redacted);
    return isLeft ? MARKER : redacted;
  };
  return { redactText, redactDeep: (value) => copyRedacted(value, redactText, new Map()) };
}

export function redactSecretValues(text: string, values: readonly string[]): string {
  return createSecretRedactor(values).redactText(text);
}

export function redactSecretsDeep(value: unknown, values: readonly string[]): unknown {
  return createSecretRedactor(values).redactDeep(value);
}

/** Which of these secrets a URL carries, so that they need an approval for its host. */
export function findSecretReferencesInUrl(
  url: URL,
  references: readonly DcpSecretReference[],
  values: SecretValues,
): DcpSecretReference[] {
  const variants = [url.href, ...decodings(url.href)];
  const known = references.filter(({ name }) => values.get(name));
  const valueOf = ({ name }: DcpSecretReference) => values.get(name)!;
  const isThere = (text: string) =>
    [...secretForms(text), ...decodedForms(secretForms(text))].some((form) =>
      variants.some((variant) => variant.includes(form)),
    );
  return mergeSecretReferences(
    known.filter((reference) => isThere(valueOf(reference))),
    known.flatMap((a) =>
      known.flatMap((b) => (isThere(`${valueOf(a)}:${valueOf(b)}`) ? [a, b] : [])),
    ),
  );
}

/** Longest first. Two values joined by a colon are the credentials of basic authorization. */
function secretNeedles(
  secrets: readonly string[],
  longSecrets: readonly string[],
): ReadonlySet<string> {
  const pairs = secrets.flatMap((a) => secrets.map((b) => `${a}:${b}`));
  const forms = [
    ...[...secrets, ...pairs].flatMap(secretForms),
    ...longSecrets.flatMap(embeddedForms),
    ...longSecrets.flatMap(secretForms).map(reversed),
  ];
  return new Set(forms.toSorted((a, b) => b.length - a.length));
}

function secretForms(value: string): string[] {
  const bytes = Buffer.from(value);
  const component = encodeURIComponent(value.toWellFormed());
  const formField = new URLSearchParams([["", value]]).toString().slice(1);
  const allEscaped = bytes.toString("hex").replace(/../g, "%$&");
  return [
    value,
    component,
    withLowerCaseEscapes(component),
    formField,
    withLowerCaseEscapes(formField),
    allEscaped.toUpperCase(),
    allEscaped,
    bytes.toString("base64"),
    bytes.toString("base64url"),
  ];
}

/** What a secret becomes inside a longer text that is encoded whole, such as an echoed request. */
function embeddedForms(value: string): string[] {
  const bytes = Buffer.from(value);
  // Base64 takes three bytes at a time. Only the groups without a neighbour's byte are certain.
  const groups = [0, 1, 2].map((start) =>
    bytes.subarray(start, bytes.length - ((bytes.length - start) % 3)),
  );
  const hex = bytes.toString("hex");
  return [
    hex,
    hex.toUpperCase(),
    ...groups.flatMap((whole) => [whole.toString("base64"), whole.toString("base64url")]),
  ];
}

function reversed(text: string): string {
  return Array.from(text).toReversed().join("");
}

/** For a secret that was escaped or reversed before it went into base64, or whose base64 has lines. */
function base64Search(secrets: readonly string[]): (text: string) => boolean {
  if (secrets.length === 0) return () => false;
  const find = needleFinder(decodedForms([...secrets, ...secrets.map(reversed)]));
  const decode = base64Decoder(secrets);
  return (text) => decode(text).some((decoded) => find(decoded, 0) !== undefined);
}

function withLowerCaseEscapes(text: string): string {
  return text.replace(/%../g, (escape) => escape.toLowerCase());
}

interface Span {
  readonly start: number;
  readonly end: number;
}

/** Gives the first place from a position on where a needle stands, and the longest one there. */
type FindNeedle = (text: string, position: number) => Span | undefined;

/**
 * The regular expression holds only how the needles begin: most begin alike, and one of a few whole
 * private keys would take seconds to compile.
 */
function needleFinder(needles: ReadonlySet<string>): FindNeedle {
  const byBeginning = Map.groupBy(needles, (needle) => needle.slice(0, BEGINNING_LENGTH));
  const beginnings = [...byBeginning.keys()].toSorted((a, b) => b.length - a.length);
  const short = beginnings.filter((beginning) => beginning.length < BEGINNING_LENGTH);
  const anyBeginning = new RegExp(beginnings.map((text) => RegExp.escape(text)).join("|"), "g");
  return (text, position) => {
    anyBeginning.lastIndex = position;
    for (let match; (match = anyBeginning.exec(text)); anyBeginning.lastIndex = match.index + 1) {
      const start = match.index;
      const isHere = (needle: string) => text.startsWith(needle, start);
      const needle = byBeginning.get(match[0])!.find(isHere) ?? short.find(isHere);
      if (needle !== undefined) return { start, end: start + needle.length };
    }
    return undefined;
  };
}

/** Where needles overlap, the longest goes first, so that the least of a secret is left over. */
function replaceNeedles(
  text: string,
  findNeedle: FindNeedle,
  needles: ReadonlySet<string>,
): string {
  let redacted = "";
  let position = 0;
  for (const { start, end } of findSpans(text, findNeedle)) {
    const span = text.slice(start, end);
    redacted += text.slice(position, start);
    redacted += needles.has(span)
      ? MARKER
      : [...needles].reduce((rest, needle) => rest.replaceAll(needle, MARKER), span);
    position = end;
  }
  return redacted + text.slice(position);
}

/** The stretches of a text that needles cover, alone or overlapping. */
function* findSpans(text: string, findNeedle: FindNeedle): Generator<Span> {
  let span: Span | undefined;
  for (let found; (found = findNeedle(text, found ? found.start + 1 : 0));) {
    if (span && found.start < span.end) {
      span = { start: span.start, end: Math.max(span.end, found.end) };
    } else {
      if (span) yield span;
      span = found;
    }
  }
  if (span) yield span;
}

/** Decoding a text also changes a needle in it that looks encoded, so those forms are searched as well. */
function decodedForms(needles: readonly string[]): ReadonlySet<string> {
  const forms = needles.flatMap((needle) => [comparable(needle), ...decodings(needle)]);
  return new Set(forms.toSorted((a, b) => b.length - a.length));
}

/** `copies` keeps the shape of shared and cyclic references. */
function copyRedacted(
  value: unknown,
  redactText: (text: string) => string,
  copies: Map<object, object>,
): unknown {
  if (typeof value === "string") return redactText(value);
  if (typeof value !== "object" || value === null) return value;
  const known = copies.get(value);
  if (known) return known;

  const redact = (member: unknown) => copyRedacted(member, redactText, copies);
  if (Array.isArray(value)) {
    const list: unknown[] = [];
    copies.set(value, list);
    for (const item of value) list.push(redact(item));
    return list;
  }

  const isFailure = value instanceof Error || isNativeError(value) || Cause.isCause(value);
  const copy = isFailure ? failureLike(value, redactText) : {};
  copies.set(value, copy);
  const define = (name: string, member: unknown, enumerable: boolean) =>
    Object.defineProperty(copy, name, {
      value: redact(member),
      writable: true,
      configurable: true,
      enumerable,
    });
  if (!isFailure) {
    for (const [name, member] of Object.entries(value)) define(redactText(name), member, true);
    return copy;
  }
  for (const name of Reflect.ownKeys(value)) {
    const member = Object.getOwnPropertyDescriptor(value, name)!;
    if ("value" in member) member.value = redact(member.value);
    if (name !== "stack") Object.defineProperty(copy, name, member);
  }
  // An error computes its stack, and a copy could not.
  if ("stack" in value) define("stack", value.stack, false);
  return copy;
}

/** A failure of the same type, still without members of its own. */
function failureLike(failure: object, redactText: (text: string) => string): object {
  // Time-outs and aborts are of this type, which keeps name and message where only it can read them.
  return failure instanceof DOMException
    ? new DOMException(redactText(failure.message), failure.name)
    : Object.create(Object.getPrototypeOf(failure));
}
