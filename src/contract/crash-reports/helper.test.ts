import { spawn } from "node:child_process";
import { once } from "node:events";
import { text } from "node:stream/consumers";
import { expect, it } from "vitest";
import { loopbackServer } from "../../base/testing/loopback-server.ts";

const WARN_AND_DIE = `
  console.log("nothing special");
  console.warn("slow query");
  setTimeout(() => { throw new Error("out of order") });`;

/** Runs a helper process that ends with an error. Returns all that it reported, as one text. */
async function runBrokenHelper(env: Record<string, string>, work = WARN_AND_DIE): Promise<string> {
  const reports: string[] = [];
  const { port } = await loopbackServer(async (request, response) => {
    reports.push(await text(request));
    response.end("{}");
  });
  const crashReportDsn = `http://${"ab".repeat(16)}@127.0.0.1:${port}/7`;
  const program = `
    globalThis.KELTO_BUILD_SETTINGS = ${JSON.stringify({ crashReportDsn })};
    const { startCrashReporting } = await import(${JSON.stringify(new URL("./helper.ts", import.meta.url))});
    await startCrashReporting();
    const client = (await import("@sentry/node")).getClient();
    if (client) client.getOptions().shutdownTimeout = 50_000; // a busy machine sends slowly
    ${work}`;
  const helper = spawn(process.execPath, ["--input-type=module", "--eval", program], { env });
  expect(await once(helper, "exit")).toEqual([1, null]);
  return reports.join("\n");
}

it("a helper process of a packaged build reports its errors and warnings under its own name", async () => {
  const reported = await runBrokenHelper({
    SENTRY_ENABLED: "1",
    SENTRY_PROCESS: "utility-dcp-sandbox",
    SENTRY_RELEASE: "1.2.3",
    SENTRY_NAME: "adas-laptop", // Sentry would report this as the computer's name
  });
  expect(reported).toMatch(/"value":"out of order"/);
  expect(reported).toMatch(/"tags":{"process":"utility-dcp-sandbox"}/);
  expect(reported).toMatch(/"release":"1.2.3"/);
  expect(reported).toMatch(/"environment":"production"/);
  expect(reported).toMatch(
    /"body":"slow query".*"process":{"value":"utility-dcp-sandbox","type":"string"}/,
  );
  expect(reported).not.toContain('"body":"nothing special"');
  expect(reported).not.toContain("adas-laptop");
});

it("crash reports contain no signed URLs, and requests to other servers get no trace headers", async () => {
  const headers: string[] = [];
  const storage = await loopbackServer((request, response) => {
    headers.push(...Object.keys(request.headers));
    response.end();
  });
  const reported = await runBrokenHelper(
    { SENTRY_ENABLED: "1", ADDRESS: `${storage.url}/result?signature=s3cret` },
    `const { ADDRESS } = process.env;
    const [Sentry, http] = await Promise.all([import("@sentry/node"), import("node:http")]);
    Sentry.getClient().getOptions().tracesSampleRate = 1;
    await Sentry.startSpan({ name: "upload" }, async () => {
      await fetch(ADDRESS);
      await new Promise((done) => http.get(ADDRESS, (answer) => answer.resume().on("end", done)));
    });
    console.error("PUT " + ADDRESS, new Error("refused: " + ADDRESS), { nested: [ADDRESS] });
    Sentry.captureMessage("gone: " + ADDRESS, { extra: { stderrTail: ADDRESS } });
    setTimeout(() => { throw new Error("failed: " + ADDRESS, { cause: new Error(ADDRESS) }) });`,
  );
  for (const kept of ["PUT", "refused:", "gone:", "failed:"])
    expect(reported).toContain(`${kept} ${storage.url}/result`);
  expect(reported.match(/.{0,80}s3cret/g)).toBeNull();
  expect(headers.filter((name) => /trace|baggage/.test(name))).toEqual([]);
});

it("a helper process of a development build sends no crash reports", async () => {
  expect(await runBrokenHelper({ SENTRY_ENABLED: "" })).toBe("");
});
