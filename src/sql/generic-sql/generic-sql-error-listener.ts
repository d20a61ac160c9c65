/** Says in a syntax error what could stand at the place instead. */
import { CodeCompletionCore } from "antlr4-c3";
import type { Parser, ParserRuleContext, Token } from "antlr4ng";
import { ParseErrorListener } from "dt-sql-parser/dist/parser/common/parseErrorListener.js";
import { GenericSqlParser } from "./generated/GenericSqlParser.ts";

/** Each explanation walks the whole text, which would take minutes where every word is an error. */
const MAX_EXPLAINED_ERRORS = 10;

export class GenericSqlErrorListener extends ParseErrorListener {
  readonly objectNames: ReadonlyMap<number, string> = new Map([
    [GenericSqlParser.RULE_tableName, "table"],
    [GenericSqlParser.RULE_tableNameCreate, "table"],
    [GenericSqlParser.RULE_columnRef, "column"],
  ]);

  #explained = 0;

  override getExpectedText(parser: Parser, offendingToken: Token): string {
    this.#explained += 1;
    if (this.#explained > MAX_EXPLAINED_ERRORS) return "";

    // The dialect holds no tree yet: errors are reported while it still grows.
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
    // The library puts the words in braces into English.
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
