/**
 * Finds the place of a finding in the SQL: the position of its syntax node or, if the node has
 * none, the place where its text occurs.
 */
import { isPlainRecord } from "../base/untyped-values.ts";
import type { SqlPosition, SqlRange } from "./diagnostics.ts";
import { child, type MaybeNode, namePartsOf, type SqlAstNode } from "./syntax-tree.ts";

/** Offsets count from 0 and `end` is exclusive; `line` and `col` count from 1. */
export interface NodePosition {
  readonly start?: number;
  readonly end?: number;
  readonly line?: number;
  readonly col?: number;
  readonly name?: unknown;
}

/**
 * Offsets that text searches have already returned. Later searches skip them, so that two findings
 * about the same word get different places.
 */
export type ClaimedOffsets = Set<number>;

export function ownPosition(node: MaybeNode): NodePosition | undefined {
  const position = node?.args.__meta;
  return isPlainRecord(position) ? position : undefined;
}

/** The node's own position, or else that of one of its direct children. */
export function nodePosition(node: MaybeNode): NodePosition | undefined {
  return (
    ownPosition(node) ??
    ownPosition(child(node)) ??
    ownPosition(child(node, "expression")) ??
    ownPosition(child(node, "table"))
  );
}

/** If the position has no end, the length of `text` decides where the range ends. */
export function nodeRange(node: MaybeNode, text: string | undefined, sql: string) {
  const { start, end, line, col } = nodePosition(node) ?? {};
  const length = text?.length ?? 1;
  if (start !== undefined) return offsetRange(sql, start, end ?? start + length);
  if (!line || !col) return undefined;
  return onOneLine({ line: Math.max(line - 1, 0), character: Math.max(col - 1, 0) }, length);
}

/** The range of a whole dotted name, from its first part to its last. */
export function dottedNameRange(node: SqlAstNode, sql: string): SqlRange | undefined {
  const parts = namePartsOf(node);
  const start = ownPosition(parts[0])?.start;
  const end = ownPosition(parts.at(-1))?.end;
  return start === undefined || end === undefined ? undefined : offsetRange(sql, start, end);
}

export function offsetRange(sql: string, start: number, end: number): SqlRange {
  return { start: offsetPosition(sql, start), end: offsetPosition(sql, end) };
}

/** The place where the first of `texts` occurs at an unclaimed offset, or the start of the SQL. */
export function firstTextRange(sql: string, texts: readonly string[], claimed: ClaimedOffsets) {
  const candidates = new Set(texts.map((text) => text.trim()).filter((text) => text !== ""));
  for (const candidate of candidates) {
    const range = findTextRange(sql, candidate, claimed);
    if (range) return range;
  }
  return rangeAtStart([...candidates][0]?.length ?? 0);
}

export const rangeAtStart = (length: number) => onOneLine({ line: 0, character: 0 }, length);

function findTextRange(sql: string, name: string, claimed: ClaimedOffsets): SqlRange | undefined {
  for (const variant of quotedNameVariants(name)) {
    let offset = sql.indexOf(variant);
    while (offset !== -1 && claimed.has(offset)) offset = sql.indexOf(variant, offset + 1);
    if (offset === -1) continue;
    claimed.add(offset);
    return onOneLine(offsetPosition(sql, offset), variant.length);
  }
  return undefined;
}

function quotedNameVariants(name: string): Set<string> {
  if (!name.includes(".")) return new Set([name]);
  const parts = name.split(".");
  const quoted = ["`", '"'].flatMap((mark) => [
    parts.map((part) => mark + part + mark),
    parts.map((part) => (/\W|^\d/.test(part) ? mark + part + mark : part)),
  ]);
  return new Set([name, ...quoted.map((variant) => variant.join("."))]);
}

function offsetPosition(sql: string, given: number): SqlPosition {
  const offset = Math.min(Math.max(given, 0), sql.length);
  let line = 0;
  let lineStart = 0;
  for (let at = sql.indexOf("\n"); at !== -1 && at < offset; at = sql.indexOf("\n", at + 1)) {
    line += 1;
    lineStart = at + 1;
  }
  return { line, character: offset - lineStart };
}

function onOneLine(start: SqlPosition, length: number): SqlRange {
  return { start, end: { line: start.line, character: start.character + length } };
}
