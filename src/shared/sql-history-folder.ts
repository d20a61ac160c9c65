/** The folder in the user data where imported SQL histories are unpacked. Agents may read it. */
export const SQL_HISTORY_IMPORTS_FOLDER = "sql-history-imports";
