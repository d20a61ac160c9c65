/** The grammar for each engine. Their modules are large, so whatever imports this is loaded on first use. */
import type { CharStream, CommonTokenStream } from "antlr4ng";
import type { ErrorListener } from "dt-sql-parser/dist/parser/common/parseErrorListener.js";
import { PostgreSQL } from "dt-sql-parser/dist/parser/postgresql/index.js";
import { TrinoSQL } from "dt-sql-parser/dist/parser/trino/index.js";
import type { DcpSqlEngine } from "../../dcp/contract/vocabularies.ts";
import { GenericSqlDialect } from "../../sql/generic-sql/generic-sql.ts";
import { metered, withoutCostlyHints } from "./grammar-budget.ts";

export type GrammarKind = "trino" | "generic" | "postgresql";

export function grammarKindOf(engine: DcpSqlEngine): GrammarKind {
  return engine === "trino" ? "trino" : engine === "mssql" ? "generic" : "postgresql";
}

export interface Grammar {
  validate(text: string): readonly { readonly message: string }[];
  /** Nothing for a text with errors. */
  splitSQLByStatement(text: string): readonly unknown[] | null;
}

/** Kept for the life of the process: a grammar gets faster with use. */
export function grammarOf(engine: DcpSqlEngine): Grammar {
  const kind = grammarKindOf(engine);
  return (grammars[kind] ??= new GRAMMARS[kind]());
}

class QuietPostgreSql extends PostgreSQL {
  protected override createLexerFromCharStream(characters: CharStream) {
    return quiet(super.createLexerFromCharStream(characters));
  }
  protected override createParserFromTokenStream(tokens: CommonTokenStream) {
    return quiet(super.createParserFromTokenStream(metered(tokens)));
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
    return quiet(super.createParserFromTokenStream(metered(tokens)));
  }
  protected override createErrorListener(onError: ErrorListener) {
    return withoutCostlyHints(super.createErrorListener(onError), this.getParsedInput());
  }
}

class MeteredGenericSql extends GenericSqlDialect {
  override createParserFromTokenStream(tokens: CommonTokenStream) {
    return super.createParserFromTokenStream(metered(tokens));
  }
  override createErrorListener(onError: ErrorListener) {
    return withoutCostlyHints(super.createErrorListener(onError), this.getParsedInput());
  }
}

/** The listener that lexers and parsers are born with prints pieces of the SQL to standard error. */
function quiet<Reader extends { removeErrorListeners(): void }>(reader: Reader): Reader {
  reader.removeErrorListeners();
  return reader;
}

const GRAMMARS = { trino: QuietTrinoSql, generic: MeteredGenericSql, postgresql: QuietPostgreSql };
const grammars: Partial<Record<GrammarKind, Grammar>> = {};
