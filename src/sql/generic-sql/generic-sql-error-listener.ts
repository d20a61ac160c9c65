/**
 * Writes the message for a syntax error, including what would be valid at that place. Only phrases
 * without SQL go through the library's `transform`, which would replace any braces in the SQL.
 */
import { CodeCompletionCore } from "antlr4-c3";
import {
  type ATNSimulator,
  InputMismatchException,
  NoViableAltException,
  type Parser,
  type ParserRuleContext,
  type RecognitionException,
  type Recognizer,
  Token,
} from "antlr4ng";
import { ParseErrorListener } from "dt-sql-parser/dist/parser/common/parseErrorListener.js";
import { transform } from "dt-sql-parser/dist/parser/common/transform.js";
import { GenericSqlParser } from "./generated/GenericSqlParser.ts";

/**
 * Only this many errors say what would be valid instead. Finding that out takes a pass over the
 * whole text, so it would take minutes for a text in which every word is an error.
 */
const MAX_EXPLAINED_ERRORS = 10;

export class GenericSqlErrorListener extends ParseErrorListener {
  readonly objectNames: ReadonlyMap<number, string> = new Map([
    [GenericSqlParser.RULE_tableName, "table"],
    [GenericSqlParser.RULE_tableNameCreate, "table"],
    [GenericSqlParser.RULE_columnRef, "column"],
  ]);

  readonly #report: ConstructorParameters<typeof ParseErrorListener>[0];
  #explainedErrors = 0;

  constructor(...parts: ConstructorParameters<typeof ParseErrorListener>) {
    super(...parts);
    [this.#report] = parts;
  }

  /** Only the parser reports errors, always with a token: the lexer accepts any character. */
  override syntaxError(
    recognizer: Recognizer<ATNSimulator>,
    offendingSymbol: Token | null,
    line: number,
    charPositionInLine: number,
    msg: string,
    e: RecognitionException | null,
  ): void {
    const startColumn = charPositionInLine + 1;
    const endColumn = startColumn + (offendingSymbol?.text?.length ?? 1);
    const message = this.#writeMessage(recognizer as Parser, offendingSymbol!, msg, e);
    this.#report(
      { startLine: line, endLine: line, startColumn, endColumn, message },
      { recognizer, offendingSymbol, line, charPositionInLine, msg, e: e! },
    );
  }

  #writeMessage(parser: Parser, offending: Token, parserMessage: string, error: unknown): string {
    const say = (phrase: string) => transform(phrase, this.locale);
    const isEnd = offending.type === Token.EOF;
    const token = isEnd ? parser.tokenStream.get(offending.tokenIndex - 1) : offending;
    const word = `'${token.text}'`;
    if (parserMessage.startsWith("missing ")) {
      const literal = /^missing ('[^']+')/.exec(parserMessage)?.[1];
      return `${say("{missing}")}${literal ?? say("{keyword}")}${say("{at}")}${word}`;
    }
    const isMisplaced =
      parserMessage.startsWith("extraneous ") ||
      error instanceof InputMismatchException ||
      error instanceof NoViableAltException;
    if (!isMisplaced) return parserMessage;
    const expected = isEnd && token.text !== " " ? "" : this.getExpectedText(parser, token);
    const finding = isEnd ? say("{stmtInComplete}") : `${word} ${say("{noValidPosition}")}`;
    return expected === "" ? finding : finding + say(`{expecting}${expected}`);
  }

  override getExpectedText(parser: Parser, offendingToken: Token): string {
    this.#explainedErrors += 1;
    if (this.#explainedErrors > MAX_EXPLAINED_ERRORS) return "";

    // Errors are reported while the syntax tree is still being built, so find its root here.
    const smallestParse = this.parserContext.getMinimumParserInfo(
      this.parserContext.getParsedInput(),
      offendingToken.tokenIndex,
      rootOf(parser.context),
    );
    if (smallestParse === null) return "";

    const completion = new CodeCompletionCore(smallestParse.parser);
    completion.preferredRules = this.preferredRules;
    const { rules, tokens } = completion.collectCandidates(
      smallestParse.newTokenIndex,
      smallestParse.parseTree,
    );
    // The library translates the words in braces into English.
    const objects = new Set<string>();
    for (const rule of rules.keys()) {
      const name = this.objectNames.get(rule);
      const isNew = rule === GenericSqlParser.RULE_tableNameCreate;
      if (name !== undefined) objects.add(`${isNew ? "{new}" : "{existing}"}${name}`);
    }
    const keyword = objects.size > 0 ? "{orKeyword}" : "{keyword}";
    return [...objects].join("{or}") + (tokens.size > 0 ? keyword : "");
  }
}

function rootOf(context: ParserRuleContext | null): ParserRuleContext | undefined {
  let root = context ?? undefined;
  while (root?.parent) root = root.parent;
  return root;
}
