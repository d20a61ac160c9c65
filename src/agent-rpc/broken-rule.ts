/**
 * Says where a value breaks its record, and which rule, in the record's words alone. The schema library's
 * own errors quote the value and keep all of it, and a reply can hold the keys of other services.
 */
import { Array as Arrays, type ParseResult, SchemaAST } from "effect";

interface BrokenRule {
  readonly path: readonly string[];
  readonly rule: string;
}

/** A large record describes itself over pages. */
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
      // Of a union's members, the one that fits furthest was meant.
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

/** The keys of a map are values too. */
function shownKey(key: PropertyKey, holder: SchemaAST.AST | undefined): string {
  const isField =
    holder?._tag === "TypeLiteral" && holder.propertySignatures.some(({ name }) => name === key);
  return isField || typeof key === "number" ? String(key) : "*";
}
