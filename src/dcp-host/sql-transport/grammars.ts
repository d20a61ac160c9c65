/**
 * The three SQL grammars. They are large and can work for minutes on one text, so the sandbox process
 * runs this module only in an isolate, bundled by itself.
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
  const grammar = (grammars[kind] ??= new GRAMMARS[kind]()); // it gets faster with use
  const [error] = grammar.validate(text);
  if (error !== undefined) return { kind: "syntaxError", message: error.message };
  // This one needs no separator between statements.
  const hasSeveral = kind === "generic" && grammar.splitSQLByStatement(text)?.length !== 1;
  return { kind: hasSeveral ? "severalStatements" : "valid" };
}

interface Grammar {
  validate(text: string): readonly { readonly message: string }[];
  /** Nothing for a text with errors. */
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

/** The listener that lexers and parsers are born with prints pieces of the SQL to standard error. */
function quiet<Reader extends { removeErrorListeners(): void }>(reader: Reader): Reader {
  reader.removeErrorListeners();
  return reader;
}

const MAX_HINTED_CHARACTERS = 10_000;

/** In a long text, the search for the words that were expected in an error's place takes many seconds. */
function withoutCostlyHints<Listener extends object>(
  listener: Listener,
  text = "", // the first lexer gets its listener before the grammar knows a text
): Listener {
  return text.length > MAX_HINTED_CHARACTERS
    ? Object.assign(listener, { getExpectedText: () => "" })
    : listener;
}

const GRAMMARS = { trino: QuietTrinoSql, generic: GenericSql, postgresql: QuietPostgreSql };
const grammars: Partial<Record<GrammarKind, Grammar>> = {};
