import { mkdirSync, readdirSync, readFileSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { writeTree } from "../../base/testing/write-tree.ts";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import {
  loggedEvents,
  setUpTestPluginHost,
  type TestPluginHost,
} from "../testing/test-plugin-host.ts";
import { DCP_AUDIT_KEEP_FILES, DCP_AUDIT_ROTATE_BYTES } from "./audit-files.ts";
import { readDcpAuditLog, recordDcpAuditDiagnostics, recordDcpAuditEvent } from "./audit-log.ts";

let host: TestPluginHost;
let folder: string;
beforeEach(() => {
  host = setUpTestPluginHost(createScriptedDesktop());
  folder = join(host.userData, "dcp-audit-logs");
  vi.setSystemTime("2026-05-02T00:00:00Z");
});

describe("writing the audit log", () => {
  it("writes a file that only the user can read, without secrets, paths and unknown fields", () => {
    recordDcpAuditEvent({
      eventType: "installed",
      password: "hunter2",
      reason: "token=hunter2 in /home/ada/x",
    });
    const file = join(folder, "audit-2026-05-02-000.ndjson");
    expect(readFileSync(file, "utf8")).not.toMatch(/hunter2|\/ada/);
    expect([folder, file].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
  });

  it.each([
    { present: "2026-05-02-000", size: DCP_AUDIT_ROTATE_BYTES - 1, written: "2026-05-02-000" },
    { present: "2026-05-02-000", size: DCP_AUDIT_ROTATE_BYTES, written: "2026-05-02-001" },
    { present: "2026-05-02", size: 1, written: "2026-05-02" },
    { present: "2026-05-02", size: DCP_AUDIT_ROTATE_BYTES, written: "2026-05-02-000" },
    { present: "2026-05-01-004", size: 1, written: "2026-05-02-000" },
  ])(
    "writes the next entry to audit-$written if audit-$present ends in half a line and has $size bytes",
    async ({ present, size, written }) => {
      writeTree(folder, { [`audit-${present}.ndjson`]: "x".repeat(size) });
      recordDcpAuditEvent({ eventType: "installed" });
      expect(
        readFileSync(join(folder, `audit-${written}.ndjson`), "utf8").includes("installed"),
      ).toBe(true);
      expect(await loggedEvents()).toEqual([{ eventType: "installed" }]);
    },
  );

  it("writes a run's other entries when one of them cannot be written", async () => {
    const broken = {
      get eventType() {
        throw new Error("broken");
      },
    };
    recordDcpAuditDiagnostics({
      auditEvents: [broken, { eventType: "installed" }],
      violations: [{}],
    });
    expect(await loggedEvents()).toHaveLength(2);
  });

  it("deletes the oldest log file, and no files with other names", () => {
    const old = Array.from(
      { length: DCP_AUDIT_KEEP_FILES },
      (_, index) => `audit-2026-04-01-${100 + index}.ndjson`,
    );
    writeTree(folder, Object.fromEntries([...old, "a.txt"].map((name) => [name, ""])));
    recordDcpAuditEvent({});
    expect(readdirSync(folder)).toEqual(["a.txt", ...old.slice(1), "audit-2026-05-02-000.ndjson"]);
  });

  it.each([
    { link: "dcp-audit-logs", reason: "must be a real directory" },
    { link: "dcp-audit-logs/any", reason: "symbolic link entries are not allowed" },
  ])(
    "refuses the symlink $link, without an error for the code that records an event",
    async ({ link, reason }) => {
      mkdirSync(join(host.userData, link, ".."), { recursive: true });
      symlinkSync(host.home, join(host.userData, link));
      recordDcpAuditEvent({ eventType: "installed" });
      expect(host.printed).toHaveBeenCalledWith(expect.any(String), "DcpAuditPathBoundaryError");
      expect(readdirSync(host.home)).toEqual([]);
      await expect(readDcpAuditLog()).rejects.toThrow(reason);
    },
  );
});

describe("reading the audit log", () => {
  const at = (second: number) => `2026-05-01T00:00:0${second}.000Z`;
  const lines = (...records: unknown[]) =>
    records.map((record) => JSON.stringify(record)).join("\n");
  const seconds = ({ entries }: Awaited<ReturnType<typeof readDcpAuditLog>>) =>
    entries.map(({ timestamp }) => new Date(timestamp).getSeconds());
  // The first file has entries in another format, and two that are invalid.
  beforeEach(() =>
    writeTree(folder, {
      "audit-2026-05-01.ndjson": lines(
        { timestamp: at(4), event: { pluginId: "a", password: "hunter2" } },
        { timestamp: at(1), type: "permission_violation", violation: { pluginId: "b" } },
        [],
        { data: {} },
      ),
      "audit-2026-05-01-000.ndjson": lines(
        ...[2, 5, 3].map((second) => ({
          id: `${second}`,
          type: "audit_event",
          timestamp: at(second),
          data: { eventType: "pinned" },
        })),
      ),
    }),
  );

  it.each([
    { query: {}, found: [5, 4, 3, 2, 1] },
    { query: { startDate: at(2), endDate: at(4) }, found: [4, 3, 2] },
    { query: { startDate: "soon", eventTypes: [] }, found: [5, 4, 3, 2, 1] },
    { query: { pluginId: "a" }, found: [4] },
    { query: { eventTypes: ["permission_violation"] }, found: [1] },
    { query: { cursor: "unknown" }, found: [] },
  ])(
    "the query $query finds the entries written at the seconds $found",
    async ({ query, found }) => {
      const page = await readDcpAuditLog(query);
      expect([seconds(page), page.nextCursor]).toEqual([found, null]);
      expect(JSON.stringify(page)).not.toContain("hunter2");
    },
  );

  it("returns each entry exactly once, even entries without an id or with equal ids", async () => {
    vi.setSystemTime(at(6));
    recordDcpAuditDiagnostics({ auditEvents: [{}, null, 5, {}] });
    const pages = [];
    let cursor: string | undefined;
    for (const limit of [1, 3, 2, 1]) {
      const page = await readDcpAuditLog({ limit, cursor });
      pages.push(seconds(page));
      cursor = page.nextCursor ?? undefined;
    }
    expect([pages, cursor]).toEqual([[[6], [6, 5, 4], [3, 2], [1]], undefined]);
  });
});
