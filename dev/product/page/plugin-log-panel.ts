/** The audit log of plugins, page by page, with the newest entries first. */
import { errorMessage } from "../../../src/base/error-cause.ts";
import { recordOrEmpty } from "../../../src/base/untyped-values.ts";
import type { DcpAuditLogPageSchema } from "../../../src/contract/desktop-contract/plugin-permissions.ts";
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element, panel, rowsTable } from "./elements.ts";
import { refreshingElement, nothingYet } from "./plugin-actions.ts";

type Page = typeof DcpAuditLogPageSchema.Type;

const PAGE_SIZE = 10;
const COLUMNS = ["Time", "Plugin", "Event", "Details"].map((name) => ({ name }));
/** The fields of an entry that the user sees, and how their values are worded. */
const DETAILS: Readonly<Record<string, (value: string) => string>> = {
  sourceKey: (key) => `source "${key}"`,
  rowCount: (count) => `${count} rows`,
  fromVersion: (version) => `from ${version}`,
  resource: String,
  errorClass: String,
  errorType: String,
  reason: String,
};

/**
 * A refresh calls `readPage` without a cursor, so after any action the log starts again with the
 * newest page, and older pages that were loaded are folded away.
 */
export function pluginLogPanel(desktop: DesktopApi): HTMLElement {
  const readPage = (cursor?: string) =>
    desktop.getDcpAuditLog({ limit: PAGE_SIZE, cursor }) as Promise<Page>;
  function show({ entries, nextCursor }: Page): HTMLElement {
    if (entries.length === 0) return nothingYet("Nothing has happened yet.");
    const log = element("div", {}, rowsTable(COLUMNS, entries.map(cellsOf)));
    // Without a cursor there is nothing older to load, so the button is left out.
    if (nextCursor === null) return log;
    // Draws the whole log anew from the old and the older entries: 10 shown and 10 loaded make 20,
    // with the cursor of the page just loaded. If a refresh has removed this log meanwhile,
    // replacing it has no effect. After an error the button stays for another try.
    const onclick = () =>
      void readPage(nextCursor).then(
        (older) => log.replaceWith(show({ ...older, entries: [...entries, ...older.entries] })),
        (error: unknown) => log.append(errorMessage(error)),
      );
    log.append(element("button", { onclick }, "Older"));
    return log;
  }
  const purpose = "Everything that was done with plugins, by you or by agents.";
  return panel("Log", purpose, refreshingElement("plugin-log", readPage, show));
}

function cellsOf({
  timestamp,
  pluginId = "",
  pluginVersion = "",
  eventType,
  type,
  data,
}: Page["entries"][number]) {
  // A field can stand in the data itself or in its details. If both have it, the data wins,
  // because it is spread last.
  const fields = { ...recordOrEmpty(recordOrEmpty(data)["details"]), ...recordOrEmpty(data) };
  // The order of `DETAILS` decides the order of the words, and values other than strings and
  // numbers are skipped. A source key "orders" with a row count of 12 gives: source "orders", 12
  // rows.
  const details = Object.entries(DETAILS).flatMap(([name, word]) => {
    const value = fields[name];
    return typeof value === "string" || typeof value === "number" ? [word(String(value))] : [];
  });
  return [
    new Date(timestamp).toLocaleString(),
    `${pluginId} ${pluginVersion}`,
    (eventType ?? type).replaceAll("_", " "),
    details.join(", "),
  ];
}
