/**
 * Collects the audit events, violations and decisions of one execution for the main process, even
 * if the execution fails.
 */
import { Schema } from "effect";
import { DcpAuditEventType } from "../../dcp/contract/audit-event.ts";
import type { ExecuteDcpPluginPayload, PermissionDecision } from "../protocol.ts";
import { readPluginJson } from "./plugin-json.ts";

/** Without limits, a plugin in a loop could fill the memory, and flood the main process. */
const MAX_ENTRIES = 1_000;
const MAX_BYTES = 2 * 1024 * 1024;

export class Diagnostics {
  readonly violations: object[] = [];
  readonly auditEvents: object[] = [];
  readonly permissionDecisions: PermissionDecision[] = [];
  #entries = 0;
  #bytes = 0;
  readonly #plugin: string;

  constructor({
    pluginId,
    pluginVersion,
  }: Pick<ExecuteDcpPluginPayload, "pluginId" | "pluginVersion">) {
    this.#plugin = `${pluginId}@${pluginVersion}`;
  }

  /** Must be called before adding an entry caused by plugin code. Throws if there are too many. */
  makeRoomFor(entry: object): void {
    const { bytes } = readPluginJson(JSON.stringify(entry));
    if (this.#entries >= MAX_ENTRIES || this.#bytes + bytes > MAX_BYTES) {
      throw new Error("The plugin caused too many audit events and permission violations");
    }
    this.#entries += 1;
    this.#bytes += bytes;
  }

  audit(event: Readonly<Record<string, unknown>>): void {
    this.auditEvents.push(event);
    // This line is not redacted, so it must not contain text from the plugin.
    const type = Schema.is(DcpAuditEventType)(event["eventType"]) ? event["eventType"] : "?";
    console.log(`[dcp-sandbox-child] Audit: ${type} plugin=${this.#plugin}`);
  }

  copy() {
    return {
      violations: [...this.violations],
      auditEvents: [...this.auditEvents],
      permissionDecisions: [...this.permissionDecisions],
    };
  }
}
