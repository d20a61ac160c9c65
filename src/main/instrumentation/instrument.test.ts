import { spawn } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import { requestUrl } from "../../../dev/vendors/http.ts";
import { startVendors } from "../../../dev/vendors/server.ts";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { startIntake, type Intake } from "../testing/intake.ts";

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

/** Runs a process that starts logging as the application does, and then runs `program`. */
async function runMainProcess(
  program: string,
  options: {
    isPackaged: boolean;
    dsn?: string;
    logs?: string;
    losesTerminal?: boolean;
    env?: Readonly<Record<string, string>>;
  },
) {
  const settings = {
    isPackaged: options.isPackaged,
    version: "1.2.3",
    crashReportDsn: options.dsn ?? "",
  };
  const logs = options.logs ?? join(folder, "logs");
  const script = join(folder, "program.mjs");
  writeFileSync(
    script,
    `globalThis.KELTO_BUILD_SETTINGS = ${JSON.stringify(settings)};
    const { startInstrumentation, startReporting } = await import(${JSON.stringify(new URL("./instrument.ts", import.meta.url))});
    const reports = await import(${JSON.stringify(new URL("./crash-reports.ts", import.meta.url))});
    const app = { isPackaged: ${options.isPackaged}, folders: { userData: ${JSON.stringify(temporaryFolder())}, logs: ${JSON.stringify(logs)} }, setName(name) { this.name = name; } };
    startInstrumentation(app, "/home/ada/kelto");
    await startReporting();
    console.info("I am", app.name);
    ${program}`,
  );
  const child = spawn(process.execPath, [script], {
    stdio: ["ignore", "pipe", "pipe"],
    env: { ...process.env, ...options.env },
  });
  if (options.losesTerminal) child.stdout.destroy();
  const [stdout, stderr, code] = await Promise.all([
    options.losesTerminal ? "" : text(child.stdout),
    text(child.stderr),
    new Promise((resolve) => child.on("exit", resolve)),
  ]);
  const logFile = join(logs, "main.log");
  return { stdout, stderr, code, log: existsSync(logFile) ? readFileSync(logFile, "utf8") : "" };
}

const textOf = (event: any): string => event.exception.values[0].value;

/**
 * Returns all reported events and log records. The attributes of a log record are reduced to their
 * values. Events arrive in any order, so they are sorted by their texts.
 */
function reportedTo(intake: Intake) {
  const items = intake.requests.flatMap(({ body }) => {
    const lines = body
      .trimEnd()
      .split("\n")
      .slice(1)
      .map((line) => JSON.parse(line));
    return lines.flatMap((line, index) => (index % 2 === 0 ? [[line.type, lines[index + 1]]] : []));
  });
  const logs = items.flatMap(([type, item]) => (type === "log" ? item.items : []));
  return {
    events: items
      .flatMap(([type, item]) => (type === "event" ? [item] : []))
      .toSorted((a, b) => textOf(a).localeCompare(textOf(b))),
    logs: logs.map(({ body, attributes }) => ({
      body,
      ...Object.fromEntries(
        Object.entries<any>(attributes).map(([name, { value }]) => [name, value]),
      ),
    })),
  };
}

/** The client for crash reports takes this variable as the computer's name. */
const COMPUTER = { SENTRY_NAME: "adas-laptop" };

describe("a packaged build", () => {
  it("writes every line to main.log, and reports it without what the user wrote", async () => {
    await using intake = await startIntake();
    const { code, log } = await runMainProcess(
      `reports.setReportedUser({ userId: "user-1", orgId: "org-1" });
      console.log("query failed", "select card from customers", { prompt: "top secret" });
      console.warn("ResizeObserver loop completed with undelivered notifications.");
      reports.addBreadcrumb({ message: "opened /Users/ada/plan.csv", data: { content: "top secret", host: "app" } });
      const ticket = ["s3", "cret"].join(""); // reports quote the source
      Promise.reject(new Error("lost https://a.test/in?ticket=" + ticket + " of /Users/ada/plan.csv"));
      await new Promise(setImmediate);
      reports.reportMessage("validation failed", { host: "auth-callback" });
      await reports.flushCrashReports(50_000);`,
      { isPackaged: true, dsn: intake.crashReportDsn, env: COMPUTER },
    );
    expect(code).toBe(0);
    const lines = log.trimEnd().split("\n");
    expect(lines[0]).toMatch(
      /^\d{4}-\d\d-\d\dT[\d:.]+Z \[warn\] \[desktop-log-canary\] main-startup$/,
    );
    expect(log).toContain("[info] I am Kelto\n");
    expect(log).toContain(
      "[info] query failed select card from customers { prompt: 'top secret' }\n",
    );
    expect(log).toContain("[warn] ResizeObserver loop");
    expect(log).toContain("[error] [main] Unhandled rejection: Error: lost https://a.test/in of ");
    expect(log).toMatch(/\[sentry-transport\] sent [0-9a-f]{32} status=200\n/);

    const { events, logs } = reportedTo(intake);
    expect(events.map(textOf)).toEqual([
      expect.stringMatching(/^lost https:\/\/a\.test\/in of \[local-path:[0-9a-f]{16}\]$/),
      "validation failed",
    ]);
    expect(log + JSON.stringify([events, logs])).not.toContain("s3cret");
    expect(events[1]).toMatchObject({
      release: "1.2.3",
      environment: "production",
      user: { id: "user-1" },
      tags: { host: "auth-callback", orgId: "org-1" },
    });
    expect(events[1].breadcrumbs).toContainEqual(
      expect.objectContaining({
        message: expect.stringMatching(/^opened \[local-path:[0-9a-f]{16}\]$/),
        data: { content: expect.stringMatching(/^\[REDACTED:/), host: "app" },
      }),
    );
    expect(logs).toContainEqual(
      expect.objectContaining({
        body: "[desktop-log-canary] main-startup",
        process: "main",
        "canary.name": "desktop-log-canary",
        "canary.kind": "main-startup",
      }),
    );
    expect(logs).toContainEqual(
      expect.objectContaining({
        body: expect.stringMatching(/^query failed \[sql:[0-9a-f]{16}\]$/),
        userId: "user-1",
        orgId: "org-1",
      }),
    );
    expect(JSON.stringify(logs)).not.toMatch(/ResizeObserver|customers|top secret/);
    expect(JSON.stringify([events, logs])).not.toContain(COMPUTER.SENTRY_NAME);
  });

  it("writes a warehouse's error to main.log, but not into the report of a later crash", async () => {
    await using intake = await startIntake();
    const { log } = await runMainProcess(
      `const { logWarehouseFailure } = await import(${JSON.stringify(new URL("../../warehouse/failure-log.ts", import.meta.url))});
      const value = ["Gra", "ce"].join(""); // reports quote the source
      const said = Object.assign(new Error("Numeric value '" + value + "' is not recognized"), { _tag: "QueryFailed" });
      logWarehouseFailure("error", "Request 1 failed:", said, { causeChain: said.message });
      logWarehouseFailure("error", "Request 2 failed:", new Error("S3 upload failed (403)"));
      reports.reportException(new Error("the later crash"));
      await reports.flushCrashReports(50_000);`,
      { isPackaged: true, dsn: intake.crashReportDsn },
    );
    expect(log).toContain("Error: Numeric value 'Grace' is not recognized");
    const reported = reportedTo(intake);
    expect(reported.logs.map(({ body }) => body).join("\n")).toMatch(
      /Request 1 failed: .*QueryFailed.*\nRequest 2 failed: .*403/,
    );
    const [crash] = reported.events;
    expect(crash.breadcrumbs).toContainEqual(
      expect.objectContaining({ level: "info", message: "Request 1 failed: [object Object]" }),
    );
    expect(crash.exception.values[0].stacktrace.frames.at(-1).filename).toMatch(/^app:\/\/\//);
    expect(JSON.stringify(reported)).not.toContain("Grace");
  });

  it("sends trace headers only to the product's servers", async () => {
    await using intake = await startIntake();
    const traced: string[] = [];
    const vendors = await startVendors(async (request, response) => {
      if (request.headers["sentry-trace"]) traced.push(requestUrl(request).href);
      response.end();
      return true;
    });
    onTestFinished(vendors.close);
    const wanted = ["https://app.kelto.example/", "https://app.kelto.example/api?x=1"];
    const addresses = [...wanted, "https://oauth2.googleapis.com/to?from=https://kelto.example/"];
    await runMainProcess(`for (const url of ${JSON.stringify(addresses)}) await fetch(url);`, {
      isPackaged: true,
      dsn: intake.crashReportDsn,
      env: vendors.env,
    });
    expect(traced).toEqual(wanted);
  });

  it("runs when the crash-report server does not answer and the log cannot be written", async () => {
    await using intake = await startIntake(0);
    const blocked = join(folder, "file");
    writeFileSync(blocked, "");
    const { code, stdout, stderr } = await runMainProcess(
      `reports.reportException(new Error("unheard"));
      await reports.flushCrashReports(10);
      console.log("goes on");
      process.exit();`,
      { isPackaged: true, dsn: intake.crashReportDsn, logs: join(blocked, "logs") },
    );
    expect(code).toBe(0);
    expect(stdout).toContain("goes on\n");
    expect(stderr.match(/The log file cannot be written: Error: ENOTDIR/g)).toHaveLength(1);
  });
});

describe("a development build", () => {
  it("is named after its checkout, logs the error that ends it, and reports nothing", async () => {
    await using intake = await startIntake();
    const { code, log } = await runMainProcess(
      `await Promise.resolve().then(() => { Promise.reject(new Error("nobody waits")); });
      reports.reportException(new Error("unheard"));
      await reports.flushCrashReports(50_000);
      setImmediate(() => { throw new Error("the end"); });`,
      { isPackaged: false, dsn: intake.crashReportDsn },
    );
    expect(code).toBe(1);
    expect(log).toMatch(/^\S+ \[info\] I am Kelto Dev ada-kelto\n/);
    expect(log).toContain("Unhandled rejection: Error: nobody waits");
    expect(log).toContain("Uncaught exception: Error: the end");
    expect(intake.requests).toEqual([]);
  });

  it("keeps running when its terminal closes", async () => {
    const { code, log } = await runMainProcess(
      `await new Promise(setImmediate); console.log("still here");`,
      { isPackaged: false, losesTerminal: true },
    );
    expect(log).toContain("still here");
    expect(code).toBe(0);
  });

  it("begins a new log file when the old one is too large", async () => {
    const logs = folder;
    writeFileSync(join(logs, "main.log"), "x".repeat(10 * 1024 * 1024 + 1));
    const { log } = await runMainProcess("", { isPackaged: false, logs });
    expect(log).toMatch(/^\S+ \[info\] I am Kelto Dev ada-kelto\n$/);
    expect(readFileSync(join(logs, "main.old.log"), "utf8")).toMatch(/^x+$/);
  });
});
