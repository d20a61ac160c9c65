/** The result of one check of a plugin. `checkId` has several parts, such as `build.artifact`. */
export interface PluginTestDiagnostic {
  readonly checkId: string;
  readonly status: "passed" | "failed" | "warning" | "skipped";
  readonly message: string;
  readonly details?: unknown;
}
