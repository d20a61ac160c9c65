/** The findings of an analysis, in the shape of a language server's diagnostics. */

export const Severity = { Error: 1, Warning: 2, Information: 3 } as const;
export type Severity = (typeof Severity)[keyof typeof Severity];

/** Both count from 0, characters in 16-bit units. */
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
  /** A hint at what a user interface could offer. */
  readonly data?: { readonly actionType: string; readonly tableName?: string };
}

export interface SqlAnalysisOptions {
  /** Leaves out select lists, documented joins and measures. */
  readonly skipSemanticValidation?: boolean | undefined;
  /** Tables that the caller could not look up, in lower case, with the warning for each. */
  readonly unresolvedTables?: ReadonlyMap<string, string> | undefined;
  /** The query goes straight to the warehouse, which knows no dimensions and measures. */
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

/** By these notifications a front end pushes context to a language server. */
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
