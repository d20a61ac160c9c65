import { spawnSync } from "node:child_process";
import { statSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import {
  setUpTestAgentApplication,
  testContext,
  writeFiles,
} from "../runtimes/testing/test-agent-application.ts";
import { buildAgentRuntimeEnv, writeAgentEnvFile } from "./agent-env.ts";
import { createKeltoCliWrapper } from "./kelto-wrapper.ts";

const ODD = 'O\'Neil "$HOME" `id` \\ é\n%20';
const NOTING_TOOL =
  "#!/usr/bin/env node\nconsole.log(JSON.stringify({ args: process.argv.slice(2), env: process.env }))";

it("runs the tool with only the newest message's variables, in folders with any name", async () => {
  const { temporary: workDir, userData } = setUpTestAgentApplication({}, ODD);
  writeFiles(workDir, { tool: NOTING_TOOL });
  const envFile = join(workDir, ".halvex-env");
  const bin = await createKeltoCliWrapper(workDir, envFile, () => join(workDir, "tool"));
  const first = testContext({
    traceparent: "trace-1",
    additionalEnvVars: [{ name: "HALVEX_CODE_SCAN_BYPASS", value: "1" }],
  });
  const newest = testContext({
    cliToken: ODD,
    flowId: "f1",
    analyticalDatabaseId: "from-context",
    additionalEnvVars: [
      { name: "HALVEX_DATABASE_CONFIG_ID", value: "from-caller" },
      { name: "HALVEX_JWT_TOKEN", value: "forged" },
      { name: "LD_PRELOAD", value: "x" },
    ],
  });
  const server = { baseUrl: "http://127.0.0.1:4098", authToken: "local" };
  for (const context of [first, newest, newest])
    writeAgentEnvFile(envFile, context, {}, workDir, server);

  const inherited = { ...buildAgentRuntimeEnv(first), NO_PROXY: "localhost" };
  const run = (env: object) =>
    JSON.parse(
      spawnSync(join(bin, "kelto"), ["a b", ODD], {
        env: { ...inherited, ...env },
      }).stdout.toString(),
    );
  const { args, env } = run({});
  expect(args).toEqual(["a b", ODD]);
  expect(env).toMatchObject({
    HALVEX_JWT_TOKEN: ODD,
    HALVEX_DATABASE_CONFIG_ID: "from-caller",
    HALVEX_DAG_CACHE_PATH: join(workDir, "dag-a1.json"),
    HALVEX_LOCAL_CACHE_DIR: join(userData, "query-cache"),
    HALVEX_LOCAL_AGENT_AUTH_TOKEN: "local",
    FLOW_ID: "f1",
    NO_PROXY: "localhost",
  });
  for (const name of ["TRACEPARENT", "HALVEX_CODE_SCAN_BYPASS", "LD_PRELOAD"])
    expect(env).not.toHaveProperty(name);
  expect(run({ SANDBOX_RUNTIME: "1" }).env.NO_PROXY).toBe(
    process.platform === "linux" ? "" : "localhost",
  );
  expect(statSync(envFile).mode & 0o777).toBe(0o600);
});

it.each([
  { tool: "#!/bin/sh\necho standalone", status: 0, said: "standalone\n" },
  { tool: undefined, status: 1, said: "kelto CLI unavailable in this desktop build\n" },
])(
  "runs the tool that ships with the application, or says that there is none: $said",
  async ({ tool, status, said }) => {
    const { temporary, resources } = setUpTestAgentApplication({ isPackaged: true });
    if (tool) writeFiles(resources, { "bin/kelto": tool });
    const ran = spawnSync(join(await createKeltoCliWrapper(temporary, "/no/file"), "kelto"), {
      encoding: "utf8",
    });
    expect([ran.status, ran.stdout + ran.stderr]).toEqual([status, said]);
  },
);

it.each([
  ["", /^AgentId cannot be empty$/],
  ["agent.1", /^Invalid AgentId format\. Only alphanumeric/],
  ["a1\n", /^Invalid AgentId format/],
])("builds no variables for the agent id %j", (agentId, message) => {
  expect(() => buildAgentRuntimeEnv(testContext({ agentId }))).toThrow(message);
});
