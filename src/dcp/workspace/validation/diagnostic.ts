/** One finding about a plugin, and the place it speaks of in its dotted id. */
export interface PluginTestDiagnostic {
  readonly checkId: string;
  readonly status: "passed" | "failed" | "warning" | "skipped";
  readonly message: string;
  readonly details?: unknown;
}
