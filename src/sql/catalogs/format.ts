/**
 * The records of a dialect's reference catalog, and the helpers that complete what is written by
 * hand. Nothing here may throw: Node.js remembers a module that threw and never loads it again.
 */

export interface SqlFunctionDoc {
  /** In upper case. Not unique: a function may have a record for each call form or family. */
  readonly name: string;
  /** The call, " -> " and the result; square brackets mark what is optional. */
  readonly signature: string;
  readonly description: string;
  /** Either every record of a catalog has it or none; then `docPath` begins with the family. */
  readonly category?: string;
  readonly example: string;
  /** A template in the snippet syntax of the Language Server Protocol, ending in `$0`. */
  readonly snippet: string;
  /** The page, and perhaps an anchor, relative to the vendor's documentation site. */
  readonly docPath: string;
}

export interface SqlKeywordEntry {
  readonly keyword: string;
  /** Whether the word must be quoted to serve as an identifier. */
  readonly reserved: boolean;
}

/** What is written for each function; `docPath` only where the catalog's rule does not give it. */
export type FunctionEntry = Omit<SqlFunctionDoc, "category" | "docPath"> & {
  readonly docPath?: string;
};

/** The functions of one family. In a catalog without categories the field stays out. */
export const functionDocs = (
  category: string | undefined,
  docPath: (entry: FunctionEntry) => string,
  entries: readonly FunctionEntry[],
): SqlFunctionDoc[] =>
  entries.map((entry) => ({
    name: entry.name,
    signature: entry.signature,
    description: entry.description,
    ...(category === undefined ? {} : { category }),
    example: entry.example,
    snippet: entry.snippet,
    docPath: entry.docPath ?? docPath(entry),
  }));

/** Keywords in catalog order, between commas; "*" marks the reserved ones. */
export const keywords = (list: string): SqlKeywordEntry[] =>
  list.split(",").map((word) => ({
    keyword: word.replace("*", "").trim(),
    reserved: word.includes("*"),
  }));
