/** Tells from a node's connection or connector where the node's rows come from. */
import { isPlainRecord } from "../../base/untyped-values.ts";

/** The connector of nodes whose rows only an automation's script produces. */
export const AUTOMATION_SCRIPT_CONNECTOR_ID = "automation-script";
/** Shown to a user who runs a node with this connector directly. */
export const AUTOMATION_SCRIPT_ROWS_MESSAGE =
  "These rows are produced only by the automation's script runs; run the automation to refresh them.";

export function isAutomationScriptSource(spec: unknown): boolean {
  return (
    isPlainRecord(spec) &&
    spec.kind === "external_source" &&
    spec.connectorId === AUTOMATION_SCRIPT_CONNECTOR_ID
  );
}

/** Whether a connection's rows come from a connector plugin on the user's machine. */
export function isDcpLocalConnection(connection: {
  readonly type: string;
  readonly source?: unknown;
  readonly typeConfig?: unknown;
}): boolean {
  const { type, source, typeConfig } = connection;
  return (
    type === "local" &&
    (source === "dcp" || (isPlainRecord(typeConfig) && typeConfig.source === "dcp"))
  );
}

/** The warehouse connection that a node's spec runs on, if it runs on one. */
export function warehouseEngineConfigId(spec: unknown): string | undefined {
  return isPlainRecord(spec) &&
    spec.engine === "warehouse" &&
    typeof spec.analyticalDatabaseConfigId === "string"
    ? spec.analyticalDatabaseConfigId
    : undefined;
}

export function archivedConnectionMessage(name: string): string {
  return `Connection "${name}" is archived. Select an active connection to run this node.`;
}
