import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { expect, it } from "vitest";

/** Runs a helper that warns and then dies of an error; answers what it reported, as one text. */
async function runBrokenHelper(env: Record<string, string>): Promise<string> {
  const reports: string[] = [];
  const intake = createServer(async (request, response) => {
    reports.push(await text(request));
    response.end("{}");
  }).listen(0, "127.0.0.1");
  await once(intake, "listening");
  const { port } = intake.address() as AddressInfo;
  const crashReportDsn = `http://${"ab".repeat(16)}@127.0.0.1:${port}/7`;
  const program = `
    globalThis.KELTO_BUILD_SETTINGS = ${JSON.stringify({ crashReportDsn })};
    const { startCrashReporting } = await import(${JSON.stringify(new URL("./crash-reporting.ts", import.meta.url))});
    await startCrashReporting();
    console.log("nothing special");
    console.warn("slow query");
    setTimeout(() => { throw new Error("out of order") });`;
  const helper = spawn(process.execPath, ["--input-type=module", "--eval", program], { env });
  expect(await once(helper, "exit")).toEqual([1, null]);
  intake.close();
  return reports.join("\n");
}

it("a helper of a packaged build reports its errors and warnings under its own name", async () => {
  const reported = await runBrokenHelper({
    SENTRY_ENABLED: "1",
    SENTRY_PROCESS: "utility-dcp-sandbox",
    SENTRY_RELEASE: "1.2.3",
  });
  expect(reported).toMatch(/"value":"out of order"/);
  expect(reported).toMatch(/"tags":{"process":"utility-dcp-sandbox"}/);
  expect(reported).toMatch(/"release":"1.2.3"/);
  expect(reported).toMatch(/"environment":"production"/);
  expect(reported).toMatch(
    /"body":"slow query".*"process":{"value":"utility-dcp-sandbox","type":"string"}/,
  );
  expect(reported).not.toContain('"body":"nothing special"');
});

it("a developer's helper reports nothing", async () => {
  expect(await runBrokenHelper({ SENTRY_ENABLED: "" })).toBe("");
});
