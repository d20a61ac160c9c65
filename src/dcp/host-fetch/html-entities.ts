/** Decodes HTML entities in bytes: all numeric ones, and the named ones of ASCII and Latin-1. */
import { Buffer } from "node:buffer";

/** Each word is a character, followed by its entity name. */
const PUNCTUATION = `!excl "quot #num $dollar %percnt &amp 'apos (lpar )rpar *ast *midast +plus ,comma .period
  /sol :colon ;semi <lt =equals >gt ?quest @commat [lbrack [lsqb \\bsol ]rbrack ]rsqb ^Hat
  _lowbar \`grave {lbrace {lcub |verbar |vert }rbrace }rcub`;
/** The entity names of the characters from U+00A0 on, in order. */
const LATIN_1 = `nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn
  sup2 sup3 acute micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave
  Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave Eacute Ecirc Euml Igrave Iacute Icirc
  Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute
  THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml
  igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave
  uacute ucirc uuml yacute thorn yuml`;

/** The value of each byte as a hexadecimal digit, or NaN. */
export const HEX_DIGITS = Array.from({ length: 256 }, (_, byte) =>
  Number.parseInt(String.fromCharCode(byte), 16),
);
const [HASH, SEMICOLON, X, CAPITAL_X, ZERO] = [0x23, 0x3b, 0x78, 0x58, 0x30] as const;
const LONGEST_ENTITY = "&#x0010FFFF;".length;

/** Computes a number from a name, since creating a string for each entity would take too long. */
const withLetter = (key: number, letter: number) => (key * 61 + letter) & 0x3fffffff;
const keyOf = (name: string) => Buffer.from(name).reduce(withLetter, 0);
const NAMED = new Map([
  ...PUNCTUATION.split(/\s+/).map((word) => [keyOf(word.slice(1)), word.charCodeAt(0)] as const),
  ...LATIN_1.split(/\s+/).map((name, index) => [keyOf(name), 0xa0 + index] as const),
]);

/** Returns the code point of the entity whose "&" is at this position, or NaN if there is none. */
export function entityAt(bytes: Buffer, at: number): number {
  const isNumeric = bytes[at + 1] === HASH;
  const radix = isNumeric && (bytes[at + 2] === X || bytes[at + 2] === CAPITAL_X) ? 16 : 10;
  const start = at + (radix === 16 ? 3 : isNumeric ? 2 : 1);
  const end = Math.min(at + LONGEST_ENTITY, bytes.length);
  let value = 0;
  for (let index = start; index < end; index++) {
    const byte = bytes[index]!;
    if (byte === SEMICOLON) {
      if (!isNumeric) return NAMED.get(value) ?? Number.NaN;
      return value > 0 && value <= 0x10ffff ? value : Number.NaN;
    }
    if (byte < ZERO) break; // neither a digit nor a letter
    value = isNumeric ? value * radix + HEX_DIGITS[byte]! : withLetter(value, byte);
  }
  return Number.NaN;
}
