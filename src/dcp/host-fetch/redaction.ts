/**
 * Removes secrets from everything that is returned to a plugin, in all encodings that a server or a
 * URL could use. Runs on the event loop of the main process, for answers of up to 10 MB. So a
 * single regular expression searches for all forms at once.
 */
import { Buffer } from "node:buffer";
import { isNativeError } from "node:util/types";
import { Cause } from "effect";
import { base64Decoder, decodings, searchableForm } from "./decodings.ts";
import { mergeSecretReferences, type SecretValues } from "./render.ts";
import type { DcpSecretReference } from "./requests.ts";

const MARKER = "[REDACTED]";
const BEGINNING_LENGTH = 16;
/** Shorter texts are matched case-sensitively, since they can occur in other data by chance. */
const MIN_LENGTH_IN_ANY_CASE = 8;
/** Shorter secrets are not searched for in longer encoded texts, where they can occur by chance. */
const MIN_EMBEDDED_BYTES = 8;

export interface SecretRedactor {
  readonly redactText: (text: string) => string;
  /** Copies a value of any type, and redacts every text in it. */
  readonly redactDeep: (value: unknown) => unknown;
}

/** Reuse the redactor while the secrets stay the same. For many secrets, creating one is slow. */
export function createSecretRedactor(values: readonly string[]): SecretRedactor {
  const secrets = [...new Set(values)].filter(Boolean);
  const longSecrets = secrets.filter((value) => Buffer.byteLength(value) >= MIN_EMBEDDED_BYTES);
  const needles = secretNeedles(secrets, longSecrets);
  const search = needleSearch(needles);
  const searchDecoded = needleSearch(decodedForms(needles));
  const isInBase64 = base64Search(longSecrets);
  const isHidden = (text: string) => {
    let plainest = text;
    for (plainest of decodings(text)) if (searchDecoded(plainest)(0)) return true;
    return isInBase64(plainest);
  };
  const redactText = (text: string) => {
    if (needles.length === 0) return text;
    const redacted = replaceNeedles(text, search(text));
    // The result can still contain a secret that was encoded in another way or several times, or
    // that is a part of the text "[REDACTED]". Then the whole text is replaced.
    const isLeft =
      redacted === undefined || (redacted !== text && search(redacted)(0)) || isHidden(redacted);
    return isLeft ? MARKER : redacted;
  };
  return { redactText, redactDeep: (value) => copyRedacted(value, redactText, new Map()) };
}

export function redactSecretValues(text: string, values: readonly string[]): string {
  return createSecretRedactor(values).redactText(text);
}

/** @public */
export function redactSecretsDeep(value: unknown, values: readonly string[]): unknown {
  return createSecretRedactor(values).redactDeep(value);
}

/** Finds the secrets in a URL, since each one needs the user's approval for the URL's host. */
export function findSecretReferencesInUrl(
  url: URL,
  references: readonly DcpSecretReference[],
  values: SecretValues,
): DcpSecretReference[] {
  const variants = [url.href, ...decodings(url.href)];
  const known = references.filter(({ name }) => values.get(name));
  const valueOf = ({ name }: DcpSecretReference) => values.get(name)!;
  const isThere = (value: string) => {
    const search = needleSearch([...secretForms(value), ...decodedForms(secretForms(value))]);
    return variants.some((variant) => search(variant)(0) !== undefined);
  };
  return mergeSecretReferences(
    known.filter((reference) => isThere(valueOf(reference))),
    known.flatMap((a) =>
      known.flatMap((b) => (isThere(`${valueOf(a)}:${valueOf(b)}`) ? [a, b] : [])),
    ),
  );
}

/**
 * Returns the texts to search for, called needles: all forms in which a secret can appear. Includes
 * pairs of secrets joined by a colon, as in basic authorization.
 */
function secretNeedles(secrets: readonly string[], longSecrets: readonly string[]): string[] {
  const pairs = secrets.flatMap((a) => secrets.map((b) => `${a}:${b}`));
  return [
    ...[...secrets, ...pairs].flatMap(secretForms),
    ...longSecrets.flatMap(embeddedForms),
    ...longSecrets.flatMap(secretForms).map(reversed),
  ];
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

/**
 * Returns how a secret can look inside a longer encoded text, as when a server returns the whole
 * request in Base64.
 */
function embeddedForms(value: string): string[] {
  const bytes = Buffer.from(value);
  // Base64 encodes groups of three bytes. Only groups completely inside the secret are known.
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

/**
 * Returns a search for secrets that were escaped or reversed before base64 encoding, or whose
 * base64 has line breaks.
 */
function base64Search(secrets: readonly string[]): (text: string) => boolean {
  if (secrets.length === 0) return () => false;
  const search = needleSearch(decodedForms([...secrets, ...secrets.map(reversed)]));
  const decode = base64Decoder(secrets);
  return (text) => decode(text).some((decoded) => search(decoded)(0) !== undefined);
}

function withLowerCaseEscapes(text: string): string {
  return text.replace(/%../g, (escape) => escape.toLowerCase());
}

interface Span {
  readonly start: number;
  readonly end: number;
}

/** Returns the first match from a position on. If several needles match there, the longest one. */
type FindNeedle = (position: number) => Span | undefined;

/**
 * Returns a function that searches a text for the needles. The regular expression contains only
 * their beginnings: with whole private keys, it would take seconds to compile.
 */
function needleSearch(needles: readonly string[]): (text: string) => FindNeedle {
  const tree = growTree(
    [...new Set(needles)].map((needle) => ({ needle, plain: inOneCase(needle) })),
  );
  const beginnings = new Set(needles.map((needle) => inOneCase(needle).slice(0, BEGINNING_LENGTH)));
  const anyBeginning = new RegExp(
    [...beginnings].map((beginning) => RegExp.escape(beginning)).join("|"),
    "g",
  );
  return (text) => {
    const plain = inOneCase(text);
    return (position) => {
      anyBeginning.lastIndex = position;
      for (
        let match;
        (match = anyBeginning.exec(plain));
        anyBeginning.lastIndex = match.index + 1
      ) {
        const end = findEnd(tree, text, plain, match.index);
        if (end !== undefined) return { start: match.index, end };
      }
      return undefined;
    };
  };
}

/**
 * Converts to lower case without changing the text's length. "İ" would become two characters, and
 * "Σ" becomes "ς" only at the end of a word, so both are replaced.
 */
function inOneCase(text: string): string {
  return text.replaceAll("\u0130", "i").toLowerCase().replaceAll("ς", "σ");
}

/**
 * A tree of needles, in which common beginnings are compared only once. Otherwise a text that
 * consists of such beginnings would be slow.
 */
interface Branch {
  readonly common: string;
  readonly ending: readonly string[];
  /** Keyed by the first character after `common`. */
  readonly longer: ReadonlyMap<string, Branch>;
}

function growTree(
  needles: readonly { readonly needle: string; readonly plain: string }[],
  from = 0,
): Branch {
  const sample = needles[0]?.plain ?? "";
  let end = from;
  while (end < sample.length && needles.every(({ plain }) => plain[end] === sample[end])) end++;
  const [ending, longer] = [
    needles.filter(({ plain }) => plain.length === end),
    needles.filter(({ plain }) => plain.length > end),
  ];
  const branches = Map.groupBy(longer, ({ plain }) => plain[end]!);
  return {
    common: sample.slice(from, end),
    ending: ending.map(({ needle }) => needle),
    longer: new Map([...branches].map(([first, group]) => [first, growTree(group, end)])),
  };
}

/** Returns the end of the longest needle that starts at `start`. */
function findEnd(tree: Branch, text: string, plain: string, start: number): number | undefined {
  let found: number | undefined;
  let end = start;
  const isHere = (needle: string) =>
    needle.length >= MIN_LENGTH_IN_ANY_CASE || text.startsWith(needle, start);
  for (let branch: Branch | undefined = tree; branch && plain.startsWith(branch.common, end);) {
    end += branch.common.length;
    if (branch.ending.some(isHere)) found = end;
    branch = branch.longer.get(plain[end]!);
  }
  return found;
}

/** More overlapping matches occur only in a text that was made to slow down the search. */
const MAX_OVERLAPPING = 100;

/**
 * Replaces the longest of overlapping matches first, so that as little as possible of a secret is
 * left. Returns undefined if too many overlap.
 */
function replaceNeedles(text: string, find: FindNeedle): string | undefined {
  let redacted = "";
  let position = 0;
  for (let next = find(0); next;) {
    const overlapping = [next];
    let { end } = next;
    while ((next = find(next.start + 1)) && next.start < end) {
      if (overlapping.push(next) > MAX_OVERLAPPING) return undefined;
      end = Math.max(end, next.end);
    }
    for (const span of longestFirst(overlapping)) {
      redacted += text.slice(position, span.start) + MARKER;
      position = span.end;
    }
  }
  return redacted + text.slice(position);
}

/** Drops matches that overlap a longer one, and returns the rest in text order. */
function longestFirst(spans: readonly Span[]): Span[] {
  if (spans.length === 1) return [...spans];
  const taken: Span[] = [];
  for (const span of spans.toSorted((a, b) => b.end - b.start - (a.end - a.start))) {
    if (taken.every(({ start, end }) => span.end <= start || end <= span.start)) taken.push(span);
  }
  return taken.toSorted((a, b) => a.start - b.start);
}

/** Decoding a text also changes a secret that looks encoded, so its decoded forms are added. */
function decodedForms(needles: readonly string[]): string[] {
  return needles.flatMap((needle) => [searchableForm(needle), ...decodings(needle)]);
}

/** `copies` preserves shared and circular references. */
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
  // An error's `stack` is computed by a getter, which does not work on a copy.
  if ("stack" in value) define("stack", value.stack, false);
  return copy;
}

/** Creates an error of the same type, still without its own properties. */
function failureLike(failure: object, redactText: (text: string) => string): object {
  // Timeouts and aborts have this type, whose name and message can be set only in the constructor.
  return failure instanceof DOMException
    ? new DOMException(redactText(failure.message), failure.name)
    : Object.create(Object.getPrototypeOf(failure));
}
