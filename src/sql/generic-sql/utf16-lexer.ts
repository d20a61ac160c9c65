/**
 * Counts the positions of tokens in UTF-16 units, as the parser library and editors do. The
 * generated lexer counts code points.
 */
import { type CommonToken, Token } from "antlr4ng";
import { GenericSqlLexer } from "./generated/GenericSqlLexer.ts";

/**
 * Computes each token's position from the lengths of the tokens before it. That is correct because
 * the grammar skips no characters.
 */
export class Utf16Lexer extends GenericSqlLexer {
  #offset = 0;
  #lineStart = 0;

  override nextToken(): Token {
    const token = super.nextToken() as CommonToken;
    const shownText = token.text ?? "";
    const text = token.type === Token.EOF ? "" : shownText;
    // Stores the text, since the token could not find it in the input at its new positions.
    token.text = shownText;
    token.start = this.#offset;
    token.stop = this.#offset + text.length - 1;
    token.column = this.#offset - this.#lineStart;
    const lastBreak = text.lastIndexOf("\n");
    if (lastBreak >= 0) this.#lineStart = this.#offset + lastBreak + 1;
    this.#offset += text.length;
    return token;
  }
}
