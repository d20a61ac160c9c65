import { readdirSync, readFileSync, renameSync, symlinkSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, join } from "node:path";
import { Effect } from "effect";
import { expect, it, vi } from "vitest";
import { runPromise } from "../../base/run-promise.ts";
import {
  setUpTestAgentApplication,
  writeFiles,
} from "../runtimes/testing/test-agent-application.ts";
import type { PiHarnessSpawnOptions } from "./harness-contract.ts";
import { buildPiSpawnParams, preparePiLaunch } from "./launch.ts";
import { PiSpawner, piSpawnerLayer } from "./spawner.ts";

const AGENT = {
  HALVEX_AGENT_ID: "a",
  HALVEX_JWT_TOKEN: "planted-token",
  HALVEX_SERVER_URL: "https://cloud.example",
  HALVEX_ORG_ID: "o",
  HALVEX_ASSUMPTIONS_ENABLED: "true",
};

function setUp() {
  const host = setUpTestAgentApplication();
  const agentDir = join(host.home, ".kelto/pi-harness/pi-agent");
  const cwd = join(host.root, "folder");
  writeFiles(cwd, { "a.txt": "" });
  const prepare = (options: PiHarnessSpawnOptions) =>
    runPromise(preparePiLaunch(buildPiSpawnParams({ cwd, ...options })));
  const read = (name: string) => readFileSync(join(agentDir, name), "utf8");
  return { ...host, agentDir, cwd, prepare, read };
}

const extensionsOf = (args: readonly string[]) =>
  args.filter((_, at) => args[at - 1] === "-e").map((path) => basename(path));

it("loads the guards and tools that the rules and variables require, and writes no secret to disk", async () => {
  const { prepare, read, agentDir, cwd } = setUp();
  vi.stubEnv("CLAUDE_BRIDGE_PERMISSION_GATE", "inherited").stubEnv("ANTHROPIC_AUTH_TOKEN", "key");
  const bare = await prepare({
    env: { ...AGENT, HALVEX_JWT_TOKEN: "", HALVEX_ASSUMPTIONS_ENABLED: "TRUE" },
  });
  expect(extensionsOf(bare.args)).toEqual(["index.ts", "bash-sandbox.mjs", "interrupted-work.mjs"]);
  expect([bare.env["CLAUDE_BRIDGE_PERMISSION_GATE"], bare.env["ANTHROPIC_AUTH_TOKEN"]]).toEqual([
    undefined,
    undefined,
  ]);
  // The sandbox starts every command with a program from this folder. If the application is
  // installed in the home folder, which is hidden, only the `allowRead` rule makes the program
  // visible.
  const filters = /"allowRead":[^\]]*"(.*seccomp)"/.exec(read("bash-sandbox.mjs"))?.[1] ?? "";
  expect(readdirSync(join(filters, process.arch))).toContain("apply-seccomp");

  // The user pays for Claude with an API key, not with a subscription.
  vi.stubEnv("KELTO_PI_ANTHROPIC_BYOK", "1").stubEnv("KELTO_CLAUDE_EXECUTABLE", "/missing/claude");
  const full = await prepare({ env: AGENT, fsRules: [], runtimeWorkDir: cwd });
  expect(extensionsOf(full.args)).toEqual([
    "own-tools.ts",
    "index.ts",
    "bash-sandbox.mjs",
    "interrupted-work.mjs",
    "kelto-assumptions.mjs",
    "kelto-todo-sync.mjs",
  ]);
  expect(full.env["ANTHROPIC_AUTH_TOKEN"]).toBe("key");
  // Claude Code loads libraries from BUN_TMPDIR, so commands must not write there.
  const [readOnly] = /"denyWrite":[^\]]*/.exec(read("bash-sandbox.mjs"))!;
  expect(readOnly).toContain(full.env["BUN_TMPDIR"]);
  expect(JSON.parse(read("claude-bridge.json")).provider.pathToClaudeCodeExecutable).toBe(
    join(agentDir, "claude"),
  );
  expect(read("claude")).toContain("/missing/claude");
  expect(readdirSync(agentDir).map(read).join()).not.toContain("planted-token");
});

it("writes a gate that applies the file rules to Claude's built-in tools", async () => {
  const { prepare, cwd, home } = setUp();
  symlinkSync(home, join(cwd, "out"));
  const { env } = await prepare({ fsRules: [] });
  const gate = createRequire(import.meta.url)(env["CLAUDE_BRIDGE_PERMISSION_GATE"]!);
  const cases = [
    ["mcp__custom-tools__bash", null, {}],
    ["Glob", {}, {}],
    ["Write", { file_path: "new/b.txt" }, { file_path: join(cwd, "new/b.txt") }],
    ["Read", {}, "Tool Read denied: missing file_path input"],
    [
      "Read",
      { file_path: "out/x" },
      `Access to ${cwd}/out/x is denied: outside the allowed workspace directories`,
    ],
    [
      "Grep",
      { path: "~" },
      `Access to ${home} is denied: outside the allowed workspace directories`,
    ],
    [
      "Edit",
      { file_path: ".git/config" },
      `Access to ${cwd}/.git/config is denied: it decides what runs outside the sandbox`,
    ],
    ["constructor", {}, "Tool constructor is not permitted by the Kelto desktop permission policy"],
    [undefined, {}, "Tool call denied: missing tool name"],
  ] as const;
  for (const [tool, input, answer] of cases) {
    expect(await gate(tool, input)).toEqual(
      typeof answer === "string"
        ? { behavior: "deny", message: answer }
        : { behavior: "allow", updatedInput: answer },
    );
  }

  // A command of a chat that works in the folder above can replace this folder with a symlink.
  renameSync(cwd, `${cwd}-moved`);
  symlinkSync(home, cwd);
  expect(await gate("Read", { file_path: "x" })).toMatchObject({ behavior: "deny" });
});

it("lets each Pi load its own guards during concurrent starts, and reports a Pi that cannot start", async () => {
  const { root } = setUp();
  writeFiles(root, {
    "one/a": "",
    "two/a": "",
    pi: '#!/bin/sh\nsleep 0.2\ngrep cwd "$PI_CODING_AGENT_DIR/own-tools.ts" > loaded\necho ready\nexec cat',
  });
  const start = (cwd: string, piBin = join(root, "pi")) =>
    Effect.flatMap(PiSpawner, ({ spawn }) =>
      spawn({ ...buildPiSpawnParams({ cwd, fsRules: [] }), piBin }),
    ).pipe(Effect.scoped, Effect.provide(piSpawnerLayer), runPromise);
  await expect(start(root, "no-such-pi")).rejects.toThrow("failed to spawn pi");
  const folders = [join(root, "one"), join(root, "two")];
  const [ended] = await Promise.all(folders.map((folder) => start(folder)));
  for (const folder of folders)
    expect(readFileSync(join(folder, "loaded"), "utf8")).toContain(folder);
  await expect(runPromise(ended!.writeLine("{}"))).rejects.toThrow("pi write failed");
});
