/**
 * Checks SQL with one of three grammars. They are large and can take minutes for one text, so this
 * module is bundled separately, and the sandbox process runs it only in an isolate.
 */
import type { CharStream, CommonTokenStream } from "antlr4ng";
import type { ErrorListener } from "dt-sql-parser/dist/parser/common/parseErrorListener.js";
import { PostgreSQL } from "dt-sql-parser/dist/parser/postgresql/index.js";
import { TrinoSQL } from "dt-sql-parser/dist/parser/trino/index.js";
import { GenericSqlDialect } from "../../sql/generic-sql/generic-sql.ts";

export type GrammarKind = "trino" | "generic" | "postgresql";

export type GrammarVerdict =
  | { readonly kind: "valid" | "severalStatements" }
  | { readonly kind: "syntaxError"; readonly message: string };

export function judgeByGrammar(kind: GrammarKind, text: string): GrammarVerdict {
  // Kept for the next text, since a grammar gets faster with use.
  const grammar = (grammars[kind] ??= new GRAMMARS[kind]());
  const [error] = grammar.validate(text);
  if (error !== undefined) return { kind: "syntaxError", message: error.message };
  // The generic grammar also accepts several statements without separators, so they are counted.
  const hasSeveral = kind === "generic" && grammar.splitSQLByStatement(text)?.length !== 1;
  return { kind: hasSeveral ? "severalStatements" : "valid" };
}

interface Grammar {
  validate(text: string): readonly { readonly message: string }[];
  /** Returns null for a text with errors. */
  splitSQLByStatement(text: string): readonly unknown[] | null;
}

class QuietPostgreSql extends PostgreSQL {
  protected override createLexerFromCharStream(characters: CharStream) {
    return quiet(super.createLexerFromCharStream(characters));
  }
  protected override createParserFromTokenStream(tokens: CommonTokenStream) {
    return quiet(super.createParserFromTokenStream(tokens));
  }
  protected override createErrorListener(onError: ErrorListener) {
    return withoutCostlyHints(super.createErrorListener(onError), this.getParsedInput());
  }
}

class QuietTrinoSql extends TrinoSQL {
  protected override createLexerFromCharStream(characters: CharStream) {
    return quiet(super.createLexerFromCharStream(characters));
  }
  protected override createParserFromTokenStream(tokens: CommonTokenStream) {
    return quiet(super.createParserFromTokenStream(tokens));
  }
  protected override createErrorListener(onError: ErrorListener) {
    return withoutCostlyHints(super.createErrorListener(onError), this.getParsedInput());
  }
}

class GenericSql extends GenericSqlDialect {
  override createErrorListener(onError: ErrorListener) {
    return withoutCostlyHints(super.createErrorListener(onError), this.getParsedInput());
  }
}

/** Removes the default listener, which prints parts of the SQL to standard error. */
function quiet<Reader extends { removeErrorListeners(): void }>(reader: Reader): Reader {
  reader.removeErrorListeners();
  return reader;
}

const MAX_HINTED_CHARACTERS = 10_000;

/** Leaves the expected words out of errors in long texts, since finding them takes many seconds. */
function withoutCostlyHints<Listener extends object>(
  listener: Listener,
  text = "", // absent for the first lexer, which is created before there is a text
): Listener {
  return text.length > MAX_HINTED_CHARACTERS
    ? Object.assign(listener, { getExpectedText: () => "" })
    : listener;
}

const GRAMMARS = { trino: QuietTrinoSql, generic: GenericSql, postgresql: QuietPostgreSql };
const grammars: Partial<Record<GrammarKind, Grammar>> = {};
