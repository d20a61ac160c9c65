/**
 * Describes which field of a value is invalid, and which rule it breaks, without quoting the value.
 * The schema library's own errors contain the whole value, and a reply may contain the API keys of
 * other services.
 */
import { Array as Arrays, type ParseResult, SchemaAST } from "effect";

interface BrokenRule {
  readonly path: readonly string[];
  readonly rule: string;
}

/** Rules are cut, because the description of a large record can be pages long. */
const MAX_RULE_LENGTH = 200;

export function describeBrokenRule(issue: ParseResult.ParseIssue): string {
  const { path, rule } = findBrokenRule(issue);
  return `${path.join(".")}: ${rule.slice(0, MAX_RULE_LENGTH)}`;
}

function findBrokenRule(issue: ParseResult.ParseIssue, holder?: SchemaAST.AST): BrokenRule {
  switch (issue._tag) {
    case "Pointer": {
      const { path, rule } = findBrokenRule(issue.issue);
      const keys = Arrays.ensure<PropertyKey>(issue.path).map((key) => shownKey(key, holder));
      return { path: [...keys, ...path], rule };
    }
    case "Composite": {
      const found = Arrays.ensure<ParseResult.ParseIssue>(issue.issues).map((inner) =>
        findBrokenRule(inner, issue.ast),
      );
      // In a union, the deepest error most likely belongs to the member that was meant.
      const deepest = found.reduce((a, b) => (b.path.length > a.path.length ? b : a));
      return deepest.path.length === 0 && SchemaAST.isUnion(issue.ast)
        ? expected(issue.ast)
        : deepest;
    }
    case "Refinement":
      return issue.kind === "From" ? findBrokenRule(issue.issue) : expected(issue.ast);
    case "Transformation":
      return issue.kind === "Transformation" && issue.issue._tag === "Type"
        ? expected(issue.ast)
        : findBrokenRule(issue.issue);
    case "Missing":
      return { path: [], rule: "is missing" };
    case "Unexpected":
      return { path: [], rule: "is unexpected" };
    case "Type":
    case "Forbidden":
      return expected(issue.ast);
  }
}

const expected = (ast: SchemaAST.AST): BrokenRule => ({
  path: [],
  rule: `Expected ${String(ast)}`,
});

/** Hides the keys of maps, because these are data too. */
function shownKey(key: PropertyKey, holder: SchemaAST.AST | undefined): string {
  const isField =
    holder?._tag === "TypeLiteral" && holder.propertySignatures.some(({ name }) => name === key);
  return isField || typeof key === "number" ? String(key) : "*";
}
