/** What one execution notes down for the main process, whether it succeeds or fails. */
import type { PermissionDecision } from "../protocol.ts";
import { readPluginJson } from "./plugin-json.ts";

/** A plugin in a loop would fill this process, and hold up the main process, which writes each entry. */
const MAX_ENTRIES = 1_000;
const MAX_BYTES = 2 * 1024 * 1024;

export class Diagnostics {
  readonly violations: object[] = [];
  readonly auditEvents: object[] = [];
  readonly permissionDecisions: PermissionDecision[] = [];
  #entries = 0;
  #bytes = 0;

  /** Comes before an entry that plugin code has caused. Throws when there is no more room. */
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
    const [type, id, version] = ["eventType", "pluginId", "pluginVersion"].map((name) =>
      typeof event[name] === "string" ? event[name].slice(0, 200).replace(/\p{Cc}/gu, " ") : "?",
    );
    console.log(`[dcp-sandbox-child] Audit: ${type} plugin=${id}@${version}`);
  }

  copy() {
    return {
      violations: [...this.violations],
      auditEvents: [...this.auditEvents],
      permissionDecisions: [...this.permissionDecisions],
    };
  }
}
