/** Evaluates a simple condition for one value of its column. */
import {
  child,
  children,
  hasAny,
  isStringLiteral,
  type MaybeNode,
  type SqlAstNode,
  stripParens,
} from "../../syntax-tree.ts";
import type { ColumnProfile } from "./column-profile.ts";

/** The result of a condition. `null` is SQL's NULL, and `undefined` means that we cannot tell. */
export type Truth = boolean | null | undefined;

/** A number with more digits may not be exact as a JavaScript number. */
const MAX_EXACT_DIGITS = 15;

export interface ProfiledColumn {
  /**
   * Must be the very node inside the condition, because it is compared by identity. An equal node
   * from elsewhere in the tree is not recognized.
   */
  readonly column: SqlAstNode;
  readonly profile: ColumnProfile;
  readonly dialect: string | undefined;
}

/**
 * Handles a bare boolean column, NOT, IS, `=`, `!=` and IN. Everything else, AND and OR included,
 * gives undefined, so callers have to split such conditions first.
 */
export function evaluateConditionForValue(
  condition: MaybeNode,
  value: string | null,
  subject: ProfiledColumn,
): Truth {
  const atom = stripParens(condition);
  if (atom === undefined) return undefined;
  if (atom === subject.column) return value === null ? null : booleanOf(value, subject.profile);
  if (atom.class === "Not") return negate(evaluateConditionForValue(child(atom), value, subject));
  if (atom.class === "Is") {
    const truth = evaluateIs(atom, value, subject);
    return hasAny(atom, "negate") ? negate(truth) : truth;
  }

  const literals = comparedNodesOf(atom, subject.column);
  // One item that is not a readable literal makes the whole result unknown, as in `x IN (1, y)` or
  // `x IN (1, NULL)`.
  if (literals.length === 0 || literals.some((one) => literalOf(one) === undefined))
    return undefined;
  // Comes after the check of the literals, because only a comparison that is understood is known
  // to give NULL for NULL.
  if (value === null) return null;
  const results = literals.map((literal) => equalsLiteral(value, literal, subject));
  // One match decides even if other items are unknown. For a numeric column and `IN (5, 'a')`, the
  // value 5 gives true, but 6 gives undefined, since its comparison with 'a' is unknown.
  const isAmong = results.includes(true) || (results.includes(undefined) ? undefined : false);
  return atom.class === "NEQ" ? negate(isAmong) : isAmong;
}

/** The expressions that `=`, `!=` or IN compares the column with. */
export function comparedNodesOf(atom: SqlAstNode, column: SqlAstNode): SqlAstNode[] {
  const isColumn = (key: string) => stripParens(child(atom, key)) === column;
  if (atom.class === "In") {
    return isColumn("this") && !hasAny(atom, "query", "unnest") ? children(atom) : [];
  }
  if (atom.class !== "EQ" && atom.class !== "NEQ") return [];
  if (isColumn("this")) return children(atom, "expression");
  return isColumn("expression") ? children(atom, "this") : [];
}

export function equalsLiteral(
  value: string,
  node: MaybeNode,
  { profile, dialect }: ProfiledColumn,
): boolean | undefined {
  const literal = literalOf(node);
  if (typeof literal === "string") {
    // In SQL Server, two texts are equal or not depending on the collation, which is unknown here.
    if (profile.valueKind !== "string" || dialect === "mssql") return undefined;
    // Redshift ignores trailing spaces when it compares texts, so 'a ' equals 'a' there.
    return dialect === "redshift" ? value.trimEnd() === literal.trimEnd() : value === literal;
  }
  const number = profile.valueKind === "number" ? numberOf(value) : undefined;
  // The value is read in the type of the literal. If the column is of another kind, as with TRUE
  // against a number, the result is undefined, not false.
  const own = typeof literal === "boolean" ? booleanOf(value, profile) : number;
  return own === undefined || literal === undefined ? undefined : own === literal;
}

function evaluateIs(atom: SqlAstNode, value: string | null, subject: ProfiledColumn): Truth {
  if (stripParens(child(atom)) !== subject.column) return undefined;
  const right = stripParens(child(atom, "expression"));
  // Unlike `=`, IS gives true or false even for NULL: `NULL IS NULL` is true and `NULL IS TRUE` is
  // false.
  if (right?.class === "Null") return value === null;
  if (value === null) return right?.class === "Boolean" ? false : undefined;
  return equalsLiteral(value, right, subject);
}

function literalOf(given: MaybeNode): boolean | number | string | undefined {
  const node = stripParens(given);
  const value = node?.args.this;
  if (node?.class === "Boolean") return typeof value === "boolean" ? value : undefined;
  if (isStringLiteral(node)) return typeof value === "string" ? value : undefined;
  if (node?.class === "Literal") return numberOf(String(value));
  // A negative number is a Neg node around a literal, so `-5` is read as 5 and then negated. A
  // negated text stays undefined.
  const negated = node?.class === "Neg" ? literalOf(child(node)) : undefined;
  return typeof negated === "number" ? -negated : undefined;
}

function numberOf(text: string): number | undefined {
  // Counts digits without leading zeros: `0.00125` has three. A 16-digit identifier gives
  // undefined, because two different ones could become the same JavaScript number. Exponents such
  // as `1e5` are not accepted either.
  const digits = text.replace(/\D/g, "").replace(/^0+/, "");
  const isExact = /^-?\d+(\.\d+)?$/.test(text.trim()) && digits.length <= MAX_EXACT_DIGITS;
  return isExact ? Number(text) : undefined;
}

function booleanOf(value: string, { valueKind }: ColumnProfile): boolean | undefined {
  const isBoolean = valueKind === "boolean" && /^(true|false)$/i.test(value);
  return isBoolean ? value.toLowerCase() === "true" : undefined;
}

/**
 * NOT leaves both NULL and the unknown result as they are.
 */
const negate = (truth: Truth) => (typeof truth === "boolean" ? !truth : truth);
