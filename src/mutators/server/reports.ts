/*
 * Refreshes a report with the shared `refreshReport`, run as a server step that names the report
 * guard's error as one it expects.
 */
import { defineMutator } from "../framework/define-mutator.ts";
import { runMutatorBody, tryServerStep } from "../framework/effectful-bodies.ts";
import { ReportAccessGuardError } from "../guards/reports.ts";
import { RefreshReportArgs, refreshReport } from "../namespaces/reports.ts";

export const reports = {
  refreshReport: defineMutator(
    RefreshReportArgs,
    runMutatorBody("zero-mutators.reports.refreshReport", (mutation) =>
      tryServerStep("Failed to refresh report", () => refreshReport(mutation), [
        ReportAccessGuardError,
      ]),
    ),
  ),
};
