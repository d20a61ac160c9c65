/** The steps of the set-up guide, under the keys that stored progress uses. */
export const OnboardingSetupStep = {
  SetupDataWarehouseComplete: "setup-data-warehouse-complete",
  SetupCodeScansComplete: "setup-code-scans-complete",
  SetupTryPromptComplete: "setup-try-prompt-complete",
  SetupUploadCsvComplete: "setup-upload-csv-complete",
  SetupAddMetricComplete: "setup-add-metric-complete",
  SetupBuildDashboardComplete: "setup-build-dashboard-complete",
} as const;
export type OnboardingSetupStep = (typeof OnboardingSetupStep)[keyof typeof OnboardingSetupStep];
