/**
 * Checks and parses SQL with our own small grammar. This module works only in a bundle, because
 * Node.js cannot load the parser library's own files.
 */
import type { CandidatesCollection } from "antlr4-c3";
import type { CharStream, CommonTokenStream, Token } from "antlr4ng";
import { BasicSQL } from "dt-sql-parser/dist/parser/common/basicSQL.js";
import type {
  ErrorListener,
  ParseError,
} from "dt-sql-parser/dist/parser/common/parseErrorListener.js";
import semanticContextCollector from "dt-sql-parser/dist/parser/common/semanticContextCollector.js";
import { SplitListener } from "dt-sql-parser/dist/parser/common/splitListener.js";
import { processTokenCandidates } from "dt-sql-parser/dist/parser/common/tokenUtils.js";
import {
  type CaretPosition,
  EntityContextType,
  type SemanticCollectOptions,
  type Suggestions,
} from "dt-sql-parser/dist/parser/common/types.js";
import type { GenericSqlLexer } from "./generated/GenericSqlLexer.ts";
import {
  GenericSqlParser,
  type ProgramContext,
  type SingleStatementContext,
  type StatementsContext,
} from "./generated/GenericSqlParser.ts";
import { GenericSqlEntityCollector } from "./generic-sql-entity-collector.ts";
import { GenericSqlErrorListener } from "./generic-sql-error-listener.ts";
import { Utf16Lexer } from "./utf16-lexer.ts";

/** Not for concurrent use, because it caches the last text with its syntax tree. */
export class GenericSqlDialect extends BasicSQL<GenericSqlLexer, ProgramContext, GenericSqlParser> {
  /** Keywords that the grammar accepts only as names are not suggested as keywords. */
  readonly excludeKeywordRules = new Set([GenericSqlParser.RULE_nonReserved]);
  readonly preferredRules = new Set([
    GenericSqlParser.RULE_tableName,
    GenericSqlParser.RULE_tableNameCreate,
    GenericSqlParser.RULE_columnRef,
    ...this.excludeKeywordRules,
  ]);
  readonly #hasDiagnostics: boolean;

  constructor(options?: { readonly diagnostics?: boolean | undefined }) {
    super();
    this.#hasDiagnostics = options?.diagnostics !== false;
  }

  /** Finds the syntax errors of a text, however broken it is. Finds none without `diagnostics`. */
  override validate(text: string): ParseError[] {
    if (!this.#hasDiagnostics) return [];
    try {
      const errors = this.#parseErrorsOf(text);
      if (errors.length === 0) return errors;
      const statements = splitAtSemicolons(this.getAllTokens(text));
      if (statements.length === 1) return errors;
      const errorsByStatement = statements.flatMap((tokens) => this.#errorsInStatement(tokens));
      return errorsByStatement.length > errors.length ? errorsByStatement : errors;
    } catch (error) {
      // The parser is recursive, so a deeply nested text overflows the stack.
      if (error instanceof RangeError) return [NESTED_TOO_DEEPLY];
      throw error;
    }
  }

  #parseErrorsOf(text: string): ParseError[] {
    this.getAllTokens(text); // parses the text, unless it is the same as last time
    return this._parseErrors;
  }

  /** Checks a statement by itself, because the one before it can hide its errors. */
  #errorsInStatement(tokens: readonly Token[]): ParseError[] {
    const { line, column } = tokens[0]!;
    const text = tokens.map((token) => token.text).join("");
    return new GenericSqlDialect().#parseErrorsOf(text).map((error) => {
      const columnsBefore = error.startLine === 1 ? column : 0;
      return {
        startLine: error.startLine + line - 1,
        endLine: error.endLine + line - 1,
        startColumn: error.startColumn + columnsBefore,
        endColumn: error.endColumn + columnsBefore,
        message: error.message,
      };
    });
  }

  createLexerFromCharStream(characters: CharStream): GenericSqlLexer {
    return new Utf16Lexer(characters);
  }

  createParserFromTokenStream(tokens: CommonTokenStream): GenericSqlParser {
    const parser = new GenericSqlParser(tokens);
    // The parser's default listener would print pieces of the SQL to standard error.
    parser.removeErrorListeners();
    return parser;
  }

  get splitListener(): GenericSqlStatementSplitter {
    return new GenericSqlStatementSplitter();
  }

  createErrorListener(onError: ErrorListener): GenericSqlErrorListener {
    return new GenericSqlErrorListener(onError, this, this.preferredRules);
  }

  createEntityCollector(
    text: string,
    allTokens?: Token[],
    caretTokenIndex?: number,
  ): GenericSqlEntityCollector {
    return new GenericSqlEntityCollector(text, allTokens, caretTokenIndex);
  }

  createSemanticContextCollector(
    text: string,
    caret: CaretPosition,
    allTokens: Token[],
    options?: SemanticCollectOptions,
  ): GenericSqlSemanticContextCollector {
    return new GenericSqlSemanticContextCollector(text, caret, allTokens, options);
  }

  processCandidates(
    candidates: CandidatesCollection,
    allTokens: Token[],
    caretTokenIndex: number,
  ): Suggestions<Token> {
    const syntax = new Map<string, Suggestions<Token>["syntax"][number]>();
    for (const [rule, { startTokenIndex }] of candidates.rules) {
      const syntaxContextType = CONTEXT_TYPES.get(rule);
      if (syntaxContextType === undefined) continue;
      const wordRanges = this.getCandidateTokenRanges(
        candidates,
        startTokenIndex,
        allTokens,
        caretTokenIndex,
      );
      const key = [syntaxContextType, ...wordRanges.map(({ text }) => text)].join();
      if (!syntax.has(key)) syntax.set(key, { syntaxContextType, wordRanges });
    }
    return {
      syntax: [...syntax.values()],
      keywords: processTokenCandidates(this._parser, candidates.tokens),
    };
  }
}

const NESTED_TOO_DEEPLY: ParseError = {
  startLine: 1,
  endLine: 1,
  startColumn: 1,
  endColumn: 2,
  message: "Statement is nested too deeply",
};

function splitAtSemicolons(tokens: readonly Token[]): Token[][] {
  const statements: Token[][] = [[]];
  for (const token of tokens) {
    statements.at(-1)!.push(token);
    if (token.type === GenericSqlParser.SEMICOLON) statements.push([]);
  }
  return statements.filter(({ length }) => length > 0);
}

const CONTEXT_TYPES: ReadonlyMap<number, EntityContextType> = new Map([
  [GenericSqlParser.RULE_tableName, EntityContextType.TABLE],
  [GenericSqlParser.RULE_tableNameCreate, EntityContextType.TABLE_CREATE],
  [GenericSqlParser.RULE_columnRef, EntityContextType.COLUMN],
]);

class GenericSqlStatementSplitter extends SplitListener<SingleStatementContext> {
  exitSingleStatement(statement: SingleStatementContext): void {
    this._statementsContext.push(statement);
  }
}

// TypeScript takes the library for CommonJS, and expects this class in the property `default`.
const SemanticContextCollector =
  semanticContextCollector as unknown as typeof semanticContextCollector.default;

class GenericSqlSemanticContextCollector extends SemanticContextCollector {
  getWhiteSpaceRuleType(): number {
    return GenericSqlParser.WHITE_SPACE;
  }

  getStatementRuleType(): number {
    return GenericSqlParser.RULE_statements;
  }

  enterStatements(statements: StatementsContext): void {
    this.visitStatement(statements);
  }
}
