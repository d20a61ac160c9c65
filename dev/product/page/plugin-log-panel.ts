/** The audit log, newest first and page by page. */
import type { DcpAuditLogPageSchema } from "../../../src/contract/desktop-contract/plugin-permissions.ts";
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { element, panel, result, rowsTable } from "./elements.ts";
import { keptFresh, nothingYet, type Outcome } from "./plugin-actions.ts";

type Page = typeof DcpAuditLogPageSchema.Type;

const PAGE_SIZE = 10;
const COLUMNS = ["Time", "Plugin", "Event", "Details"].map((name) => ({ name }));
const TELLING_FIELDS = [
  "sourceKey",
  "resource",
  "decision",
  "errorClass",
  "errorType",
  "rowCount",
  "reason",
];

export function pluginLogPanel(desktop: DesktopApi): HTMLElement {
  async function readPage(cursor?: string): Outcome {
    const { entries, nextCursor } = (await desktop.getDcpAuditLog({
      limit: PAGE_SIZE,
      cursor,
    })) as Page;
    if (entries.length === 0) return nothingYet("Nothing has happened yet.");
    const table = rowsTable(COLUMNS, entries.map(cellsOf));
    table.style.maxHeight = "none";
    if (nextCursor === null) return table;
    const older = element(
      "button",
      { onclick: () => older.replaceWith(result(readPage(nextCursor))) },
      "Older",
    );
    return element("div", {}, table, older);
  }
  const purpose = "All that happened to plugins, in this window and by agents.";
  return panel("Log", purpose, keptFresh("plugin-log", readPage));
}

function cellsOf({
  timestamp,
  pluginId = "",
  pluginVersion = "",
  eventType,
  type,
  data,
}: Page["entries"][number]) {
  const details = Object.entries(data as Record<string, string | number>)
    .filter(([name]) => TELLING_FIELDS.includes(name))
    .map(([name, value]) => `${name}: ${value}`);
  return [
    new Date(timestamp).toLocaleString(),
    `${pluginId} ${pluginVersion}`,
    eventType ?? type,
    details.join(", "),
  ];
}
