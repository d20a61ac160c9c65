/**
 * The records of a dialect's reference catalog, and functions that make them from handwritten
 * lists. These functions must not throw: Node.js never loads a module again that has thrown an
 * error.
 */

export interface SqlFunctionDoc {
  /** In upper case. Not unique: a function can have one record for each form of its call. */
  readonly name: string;
  /** The call and its result, such as "ROUND(x[, n]) -> INT64". Square brackets mean "optional". */
  readonly signature: string;
  readonly description: string;
  /** Absent in some catalogs, whose `docPath` begins with the category instead. */
  readonly category?: string;
  readonly example: string;
  /** A template in the snippet syntax of the Language Server Protocol, ending in `$0`. */
  readonly snippet: string;
  /** The function's page, relative to the vendor's documentation site. Can include an anchor. */
  readonly docPath: string;
}

export interface SqlKeywordEntry {
  readonly keyword: string;
  /** Whether the word must be quoted when it is used as a name. */
  readonly reserved: boolean;
}

/**
 * The handwritten part of a record. Has a `docPath` only if the catalog's rule gives a wrong path.
 */
export type FunctionEntry = Omit<SqlFunctionDoc, "category" | "docPath"> & {
  readonly docPath?: string;
};

/** Makes the records of one category. In a catalog without categories, `category` is undefined. */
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

/** Reads a list of keywords with commas between them. A "*" marks a reserved one. */
export const keywords = (list: string): SqlKeywordEntry[] =>
  list.split(",").map((word) => ({
    keyword: word.replace("*", "").trim(),
    reserved: word.includes("*"),
  }));
