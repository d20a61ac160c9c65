/** The most rows of a query result that may be loaded into an agent's embedded database. */
export const QUERY_RESULT_IN_PROCESS_ROW_LIMIT = 5_000_000;
