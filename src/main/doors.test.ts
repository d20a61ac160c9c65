/**
 * Checks that the loaded application answers on every channel that the contract offers to pages.
 */
import { RpcSerialization } from "@effect/rpc";
import type { FromServerEncoded } from "@effect/rpc/RpcMessage";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import {
  DesktopEventChannels,
  DesktopInvokeChannels,
  DesktopSendChannels,
  RPC_PORT_CHANNEL,
  RPC_PORT_REQUEST_CHANNEL,
  TEST_LOCAL_AGENT_CHANNEL,
} from "../contract/desktop-contract/channels.ts";
import { DesktopRpcGroup } from "../contract/desktop-contract/rpc-group.ts";
import { createScriptedDesktop } from "../platform/testing/scripted-desktop.ts";
import { createDesktopApi } from "../window-bridge/desktop-api.ts";
import { requestClerkTokenFromWindow } from "./identity-tokens/clerk-token.ts";
import { createServiceLoaders } from "./service-loaders.ts";
import type { ShellState } from "./shell-state.ts";
import { loadShell } from "./shell.ts";
import { testLoaders } from "./testing/test-loaders.ts";

const desktop = createScriptedDesktop({ isPackaged: true });
const handle = vi.spyOn(desktop.pageChannels, "handle");
const listen = vi.spyOn(desktop.pageChannels, "listen");
let shell: ShellState;

beforeAll(async () => {
  vi.stubEnv("HOME", desktop.app.folders.userData);
  vi.stubEnv("XDG_DATA_HOME", "");
  const mainScripts = "/a/b/c";
  const { rpcServer } = createServiceLoaders(desktop, mainScripts);
  const loaders = testLoaders({ rpcServer: (loaded) => rpcServer((shell = loaded)) });
  await loadShell({ desktop, loaders, mainScripts, worktreeSlug: "test" });
});
afterAll(async () => {
  desktop.app.quit();
  await desktop.app.ended;
  desktop[Symbol.dispose]();
});

const channelsOf = (spy: typeof handle | typeof listen) =>
  spy.mock.calls.map(([channel]) => channel).toSorted();

it("every request channel has exactly one handler", () => {
  const channels = [...Object.values(DesktopInvokeChannels), TEST_LOCAL_AGENT_CHANNEL];
  expect(channelsOf(handle)).toEqual(channels.toSorted());
});

it("every one-way channel has one listener, except `updateDeveloperToolsAccess`, which needs none", () => {
  void requestClerkTokenFromWindow(shell); // adds the listener for the page's answer
  const { updateDeveloperToolsAccess: _, ...heard } = DesktopSendChannels;
  expect(channelsOf(listen)).toEqual(
    [...Object.values(heard), RPC_PORT_REQUEST_CHANNEL].toSorted(),
  );
});

it("the page API can subscribe to every event that the main process sends", () => {
  const { bridge } = desktop.windows.all[0]!.page;
  const on = vi.spyOn(bridge, "on");
  const subscribeToAll = (group: object) => {
    for (const [name, member] of Object.entries(group) as [string, unknown][]) {
      if (typeof member === "object" && member !== null) subscribeToAll(member);
      else if (/^on[A-Z]/.test(name)) (member as (listener: () => void) => void)(() => {});
    }
  };
  subscribeToAll(createDesktopApi(bridge));
  const heard = on.mock.calls.map(([channel]) => channel);
  expect(heard).toEqual(expect.arrayContaining(Object.values(DesktopEventChannels)));
});

it("the RPC server has a handler for every operation of the contract", async () => {
  const { page } = desktop.windows.all[0]!;
  page.bridge.send(RPC_PORT_REQUEST_CHANNEL);
  const port = page.received.find(({ channel }) => channel === RPC_PORT_CHANNEL)!.ports[0]!;
  const encoder = RpcSerialization.msgPack.unsafeMake();
  const tags = [...DesktopRpcGroup.requests.keys(), "NoSuchOperation"];
  const unanswered = new Set(tags);
  const refusals: unknown[] = [];
  port.onmessage = ({ data }) => {
    for (const reply of RpcSerialization.msgPack.unsafeMake().decode(data as Uint8Array)) {
      const answer = reply as FromServerEncoded;
      if ("requestId" in answer) unanswered.delete(tags[Number(answer.requestId)]!);
      if ("defect" in answer) refusals.push(answer.defect);
    }
  };
  // The requests have no payload. An operation that needs one fails in its own schema, which proves
  // that the server knows the operation.
  for (const [id, tag] of tags.entries()) {
    port.postMessage(encoder.encode({ _tag: "Request", id: String(id), tag, headers: [] }));
  }
  await expect.poll(() => refusals).toEqual([expect.stringContaining("NoSuchOperation")]);
  // The token stream sends nothing until the main process needs a token.
  await expect.poll(() => [...unanswered]).toEqual(["WatchClerkTokenRequests", "NoSuchOperation"]);
  port.close();
});
