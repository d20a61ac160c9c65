/** Returns the capabilities that all read-only tabular sources over a vendor's API share. */
import type { DcpSourceCapabilities } from "../contract/source-definition.ts";

/**
 * The caller chooses only the timeout, the row limit and the notes, and `Required` forces it to
 * pass all three. Everything else is fixed, so a change here affects each connector that calls
 * this function. A source that can cancel, stream or discover its schema needs capabilities of its
 * own, since this result denies all three.
 */
export function standardApiCapabilities(
  options: Required<
    Pick<DcpSourceCapabilities, "defaultTimeoutMs" | "maxRowsPerExecution" | "notes">
  >,
): DcpSourceCapabilities {
  const { defaultTimeoutMs, maxRowsPerExecution, notes } = options;
  return {
    outputType: "tabular",
    queryModel: "api",
    schemaDiscovery: {
      supported: false,
      requiresConnection: true,
      supportsPartialDiscovery: false,
    },
    validation: {
      supportsSyntaxValidation: false,
      supportsSemanticValidation: false,
      supportsDryRun: false,
      supportsExecutionPreview: false,
    },
    parameterization: {
      supported: true,
      style: "custom",
      supportsTypeHints: false,
      supportsPreparedStatements: false,
      supportsLimitPushdown: true,
    },
    cancellation: { supported: false },
    streaming: { supported: false },
    defaultTimeoutMs,
    maxRowsPerExecution,
    supportsIncrementalLoad: false,
    notes,
  };
}
