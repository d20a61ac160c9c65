/**
 * Messages that tell the user why a turn with tagged datasets was stopped. The last four keys are
 * freshness states of a managed dataset, which `verifyFreshness` uses to find the message.
 */
export const taggedDatasetFailureMessages = {
  tooManyTaggedDatasets:
    "Too many project-managed datasets are tagged to verify freshness. Narrow the project selection before data analysis.",
  unverified:
    "Tagged managed dataset freshness could not be verified. The agent turn stopped before data analysis.",
  snapshotMismatch:
    "Tagged managed dataset freshness does not match the saved snapshot. The agent turn stopped before data analysis.",
  refreshing: "The tagged managed dataset is refreshing. No data was analyzed. Retry shortly.",
  deferred: "The tagged managed dataset refresh is deferred. No data was analyzed. Retry later.",
  failed:
    "The tagged managed dataset refresh failed. No data was analyzed. Check its refresh status before retrying.",
  unavailable:
    "Freshness is unavailable for the tagged managed dataset. No data was analyzed. Check its refresh status or ask the dataset owner.",
} as const;
