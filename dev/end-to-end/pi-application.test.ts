/** Pi under the bundled application, whose guards and tools are bundles of their own. */
import { expect, it, onTestFinished } from "vitest";
import type { ConnectionInfo } from "../../src/agent/records.ts";
import { agentRpcRoute } from "../product/agent-rpc.ts";
import { scriptedModelRoute } from "../product/scripted-model.ts";
import { bash, call, makePiHome, openChat } from "../testing/pi-chat.ts";
import {
  buildForTests,
  killProcessesThatUse,
  processesThatUse,
  startDesktop,
} from "../testing/running-desktop.ts";
import { startTestProduct } from "../testing/test-product.ts";

const { page, origin, env, devEntryPort } = await startTestProduct(
  agentRpcRoute(),
  scriptedModelRoute(),
);
const script = await buildForTests({ devEntryPort });

it(
  "answers with its guards in place, and nothing of it outlives a killed application",
  { timeout: 180_000 },
  async () => {
    const user = makePiHome();
    onTestFinished(user.remove);
    onTestFinished(() => killProcessesThatUse(user.root));
    const { TMPDIR: _, ...userEnv } = user.env; // the browser's socket needs a short path
    await using desktop = startDesktop({
      script,
      home: user.home,
      env: { ...userEnv, ...env, ANTHROPIC_BASE_URL: origin },
    });
    const server = await page.run((desktop) => desktop.localAgentGetConnectionInfo());
    const chat = openChat(server as ConnectionInfo, origin);

    const lines = [
      call("read", { path: "~/.claude/.credentials.json" }),
      call("manage_todos", { action: "list" }),
      call("manage_assumptions", { action: "list" }),
      bash("cat ~/.claude/.credentials.json"),
    ];
    expect((await chat.send(lines.join("\n"))).results).toEqual([
      expect.stringContaining("is denied"),
      expect.stringContaining('"todos":[]'),
      expect.stringContaining('"assumptions":[]'),
      expect.stringContaining("No such file"),
    ]);

    const running = () => processesThatUse(user.root).map(({ words }) => words[0]);
    const cutOff = chat.send(bash("sleep 600"));
    await expect.poll(running).toContain("sleep");
    desktop.process.kill("SIGKILL");
    await cutOff;
    await expect.poll(running).toEqual([]);
  },
);
