/** The lexer counts code points, while the parser library cuts texts, and editors count, by UTF-16 units. */
import { type CommonToken, Token } from "antlr4ng";
import { GenericSqlLexer } from "./generated/GenericSqlLexer.ts";

/** Gives each token its place in UTF-16 units. The grammar skips no character, so their texts add up. */
export class Utf16Lexer extends GenericSqlLexer {
  #offset = 0;
  #lineStart = 0;

  override nextToken(): Token {
    const token = super.nextToken() as CommonToken;
    const shownText = token.text ?? "";
    const text = token.type === Token.EOF ? "" : shownText;
    token.text = shownText; // or it would be read anew, from the changed place
    token.start = this.#offset;
    token.stop = this.#offset + text.length - 1;
    token.column = this.#offset - this.#lineStart;
    const lastBreak = text.lastIndexOf("\n");
    if (lastBreak >= 0) this.#lineStart = this.#offset + lastBreak + 1;
    this.#offset += text.length;
    return token;
  }
}
