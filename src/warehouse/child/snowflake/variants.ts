/**
 * Parses Snowflake's semi-structured values. They arrive as XML, or as JSON that can contain words
 * such as `undefined`.
 */
import { createRequire } from "node:module";
import { parseExactJson } from "../../parquet/exact-number.ts";

/**
 * Finds strings, and the words that are not valid JSON. Snowflake sends `undefined`, for example,
 * for a NULL in a list. Strings are matched so that words inside them stay.
 */
const STRING_OR_INVALID_WORD = /"[^"\\]*(?:\\.[^"\\]*)*"?|undefined|NaN|-?Infinity/g;
/** Matches texts that are not valid JSON numbers, such as "007". */
const INVALID_JSON_NUMBER = /^(?!-?(?:0|[1-9]\d*)(?:\.\d+)?$)/;

/**
 * Returns the text itself if it cannot be parsed. The SDK's own parser would run it as JavaScript.
 */
export function parseVariant(text: string): unknown {
  try {
    return /^\s*</.test(text) ? parseXml(text) : parseJson(text);
  } catch {
    return text;
  }
}

function parseJson(text: string): unknown {
  try {
    return parseExactJson(text);
  } catch {
    return parseExactJson(
      text.replace(STRING_OR_INVALID_WORD, (part) => (part[0] === '"' ? part : "null")),
    );
  }
}

let readXml: ((text: string) => unknown) | undefined;

function parseXml(text: string): unknown {
  return (readXml ??= loadXmlReader())(text);
}

/**
 * Uses the XML library of Snowflake's SDK. Unlike the SDK, keeps attributes, and does not turn
 * "007" into 7.
 */
function loadXmlReader(): (text: string) => unknown {
  const requireInSdk = createRequire(createRequire(import.meta.url).resolve("snowflake-sdk"));
  const { XMLParser, XMLValidator } = requireInSdk("fast-xml-parser");
  const numberParseOptions = { skipLike: INVALID_JSON_NUMBER };
  const parser = new XMLParser({ ignoreAttributes: false, numberParseOptions });
  return (text) => (XMLValidator.validate(text) === true ? parser.parse(text) : text);
}
