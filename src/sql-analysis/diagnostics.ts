/** The findings of an analysis, in the shape of a language server's diagnostics. */

export const Severity = { Error: 1, Warning: 2, Information: 3 } as const;
export type Severity = (typeof Severity)[keyof typeof Severity];

/** Lines and characters count from 0. A character is a UTF-16 code unit, as in JavaScript. */
export interface SqlPosition {
  readonly line: number;
  readonly character: number;
}

export interface SqlRange {
  readonly start: SqlPosition;
  readonly end: SqlPosition;
}

export interface SqlDiagnostic {
  readonly range: SqlRange;
  readonly severity: Severity;
  readonly message: string;
  readonly source: "sql-language-server" | "sql-performance";
  readonly code?: "constant-column" | "value-outside-profile";
  /** An action that the user interface could offer for this finding. */
  readonly data?: { readonly actionType: string; readonly tableName?: string };
}

export interface SqlAnalysisOptions {
  /** Skips the checks of select lists, documented joins and measures. */
  readonly skipSemanticValidation?: boolean | undefined;
  /** Tables that the caller could not look up: the name in lower case, and a warning to report. */
  readonly unresolvedTables?: ReadonlyMap<string, string> | undefined;
  /** Set for a query that goes straight to the warehouse, which knows no dimensions or measures. */
  readonly physicalColumnsOnly?: boolean | undefined;
}

export interface SqlDiagnosticsSummary {
  readonly isValid: boolean;
  readonly errors: readonly SummaryEntry[];
  readonly warnings: readonly SummaryEntry[];
  readonly performanceWarnings: readonly SummaryEntry[];
}

interface SummaryEntry {
  readonly message: string;
  readonly line: number;
  readonly column: number;
}

/** Notifications with which the front end sends its context to the language server. */
export const SQL_LANGUAGE_SERVER_NOTIFICATIONS = {
  setDatasetCatalog: "sqlLanguageServer/setDatasetCatalog",
  setTablesInScope: "sqlLanguageServer/setTablesInScope",
  setParentSchemas: "sqlLanguageServer/setParentSchemas",
} as const;

export function sqlDiagnostic(severity: Severity, range: SqlRange, message: string): SqlDiagnostic {
  return { range, severity, message, source: "sql-language-server" };
}

export function summarizeSqlDiagnostics(all: readonly SqlDiagnostic[]): SqlDiagnosticsSummary {
  const errors = all.filter(({ severity }) => severity === Severity.Error);
  const warnings = all.filter(({ severity }) => severity === Severity.Warning);
  return {
    isValid: errors.length === 0,
    errors: errors.map(summaryEntry),
    warnings: warnings.filter(({ source }) => source !== "sql-performance").map(summaryEntry),
    performanceWarnings: warnings
      .filter(({ source }) => source === "sql-performance")
      .map(summaryEntry),
  };
}

export function sqlLspDebug(message: string, details?: object): void {
  if (isSqlLspDebugEnabled()) console.debug(message, ...(details ? [details] : []));
}

function isSqlLspDebugEnabled(): boolean {
  return !["", "0", "false"].includes(process.env.SQL_LSP_DEBUG?.trim().toLowerCase() ?? "");
}

function summaryEntry({ message, range: { start } }: SqlDiagnostic): SummaryEntry {
  return { message, line: start.line, column: start.character };
}
