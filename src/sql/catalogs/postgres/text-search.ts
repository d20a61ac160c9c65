/** The text search functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Covers PostgreSQL's full text search from preparing documents and queries to ranking and showing
 * the matches. A text becomes a tsvector and the search words a tsquery, and the ranking functions
 * take both, in that order. TS_HEADLINE works on the original text instead, because a tsvector no
 * longer holds the full wording. The optional configuration comes first and is left out of the
 * snippets, so an inserted call uses the session's default configuration.
 */
export const textSearchFunctions: readonly FunctionEntry[] = [
  {
    name: "TO_TSVECTOR",
    signature: "TO_TSVECTOR([config,] document) -> tsvector",
    description: "Reduces a text to its normalized words with their positions, for searching.",
    example: "SELECT TO_TSVECTOR('english', 'The cats sleep')",
    snippet: "TO_TSVECTOR($1)$0",
  },
  {
    name: "TO_TSQUERY",
    signature: "TO_TSQUERY([config,] query) -> tsquery",
    description: "Builds a search query from words joined by operators such as & and !.",
    example: "SELECT TO_TSQUERY('english', 'cat & sleep')",
    snippet: "TO_TSQUERY('$1')$0",
  },
  {
    name: "PLAINTO_TSQUERY",
    signature: "PLAINTO_TSQUERY([config,] query) -> tsquery",
    description: "Builds a search query from plain words that must all occur.",
    example: "SELECT PLAINTO_TSQUERY('english', 'cats sleep')",
    snippet: "PLAINTO_TSQUERY('$1')$0",
  },
  {
    name: "PHRASETO_TSQUERY",
    signature: "PHRASETO_TSQUERY([config,] query) -> tsquery",
    description: "Builds a search query from words that must follow each other.",
    example: "SELECT PHRASETO_TSQUERY('english', 'cats sleep')",
    snippet: "PHRASETO_TSQUERY('$1')$0",
  },
  {
    name: "WEBSEARCH_TO_TSQUERY",
    signature: "WEBSEARCH_TO_TSQUERY([config,] query) -> tsquery",
    description:
      "Builds a search query from words, quoted phrases, or and minus signs, as typed into a search box.",
    example: "SELECT WEBSEARCH_TO_TSQUERY('english', 'cats -dogs')",
    snippet: "WEBSEARCH_TO_TSQUERY('$1')$0",
  },
  {
    name: "TS_RANK",
    signature: "TS_RANK(vector, query) -> real",
    description: "Scores how well a document matches a query, by how often its words occur.",
    example: "SELECT TS_RANK(TO_TSVECTOR('cats sleep'), TO_TSQUERY('cats'))",
    snippet: "TS_RANK($1, $2)$0",
  },
  {
    name: "TS_RANK_CD",
    signature: "TS_RANK_CD(vector, query) -> real",
    description:
      "Scores how well a document matches a query, by how close together its words stand.",
    example: "SELECT TS_RANK_CD(TO_TSVECTOR('cats sleep'), TO_TSQUERY('cats'))",
    snippet: "TS_RANK_CD($1, $2)$0",
  },
  {
    name: "TS_HEADLINE",
    signature: "TS_HEADLINE([config,] document, query[, options]) -> text",
    description: "Returns an excerpt of a document with the matches of a query marked.",
    example: "SELECT TS_HEADLINE('The cats sleep', TO_TSQUERY('cats'))",
    snippet: "TS_HEADLINE($1, $2)$0",
  },
  {
    name: "SETWEIGHT",
    signature: "SETWEIGHT(vector, weight) -> tsvector",
    description: "Gives all words of a document a weight from A (highest) to D, for ranking.",
    example: "SELECT SETWEIGHT(TO_TSVECTOR('cats sleep'), 'A')",
    snippet: "SETWEIGHT($1, '$2')$0",
  },
];
