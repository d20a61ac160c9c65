/** Below the user data: where imported SQL histories are unpacked, and agents may read them. */
export const SQL_HISTORY_IMPORTS_FOLDER = "sql-history-imports";
