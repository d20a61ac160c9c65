import { describe, expect, it } from "vitest";
import { createDesktopApi } from "./desktop-api.ts";
import type { Bridge, BridgeMessage } from "./page-bridge-members.ts";
import { registerRpcPortRelay } from "./rpc-port-relay.ts";

/** A fake bridge that records what the page sends. `push` sends a message to the page. */
function recordingBridge(pageArguments: readonly string[] = []) {
  const sent: unknown[][] = [];
  const listeners = new Map<string, Set<(message: BridgeMessage) => void>>();
  const bridge: Bridge = {
    pageArguments,
    invoke: async (...values) => void sent.push(values),
    send: (...values) => void sent.push(values),
    on: (channel, listener) => {
      const registered = listeners.get(channel) ?? new Set();
      listeners.set(channel, registered.add(listener));
      return () => void registered.delete(listener);
    },
    pathOfFile: async (file) => (file.name.startsWith("made up") ? "" : `/picked/${file.name}`),
  };
  const push = (channel: string, message: Partial<BridgeMessage> = {}) =>
    listeners.get(channel)?.forEach((listen) => listen({ values: [], ports: [], ...message }));
  return { bridge, sent, push, api: createDesktopApi(bridge) };
}

describe("createDesktopApi", () => {
  it("lists the names of all members in `capabilities`, even of those without a value", () => {
    const { capabilities } = recordingBridge().api.meta;
    expect(capabilities).toHaveLength(84);
    expect(capabilities.slice(0, 4)).toEqual([
      "isDesktop",
      "defaultCallbackUrl",
      "authCorrelationId",
      "getInfo",
    ]);
    expect(capabilities.at(-1)).toBe("requestRpcPort");
  });

  it.each([
    { pageArguments: [], callback: "halvex://auth-callback", correlation: undefined },
    {
      pageArguments: ["--desktop-callback-url=", "--desktop-auth-correlation-id="],
      callback: "halvex://auth-callback",
      correlation: undefined,
    },
    {
      pageArguments: [
        "x",
        "--desktop-callback-url=a://b",
        "--desktop-auth-correlation-id=0f",
        "--desktop-callback-url=c",
      ],
      callback: "a://b",
      correlation: "0f",
    },
  ])(
    "reads the sign-in values from the page arguments $pageArguments",
    ({ pageArguments, callback, correlation }) => {
      const { api } = recordingBridge(pageArguments);
      expect(api.defaultCallbackUrl).toBe(callback);
      expect(api.authCorrelationId).toBe(correlation);
    },
  );

  it("sends only as many arguments as a function takes", async () => {
    const { api, sent } = recordingBridge();
    await api.getInfo({ type: "click" });
    await api.listDcpPluginPermissions("plugin", "1.0.0", "extra");
    await api.autoSyncPref.set(false);
    await api.setAppBadgeCount(3);
    api.requestRpcPort();
    api.requestRpcPort("7");
    expect(sent).toEqual([
      ["desktop:get-info"],
      ["desktop:dcp-list-plugin-permissions", "plugin", "1.0.0"],
      ["desktop:auto-sync-pref-set", { autoSyncEnabled: false }],
      ["desktop:set-app-badge-count", { count: 3 }],
      ["desktop:rpc-port-request"],
      ["desktop:rpc-port-request", "7"],
    ]);
  });

  it("sends the path of a picked file, and rejects a file that the page itself created", async () => {
    const { api, sent } = recordingBridge();
    await api.prepareSqlHistoryZip(new File([], "history.zip"));
    await expect(api.prepareLocalContextFile(new File(["x"], "made up"))).rejects.toThrow(
      "Could not resolve dropped file path.",
    );
    await expect(api.prepareSqlHistoryZip(new File(["x"], "made up"))).rejects.toThrow(
      "Could not resolve selected file path.",
    );
    expect(sent).toEqual([
      [
        "desktop:prepare-sql-history-zip",
        { sourcePath: "/picked/history.zip", displayName: "history.zip" },
      ],
    ]);
  });

  it("answers every token request, with null if the page has no token", async () => {
    const { api, sent, push } = recordingBridge();
    const stop = api.onRequestClerkToken(async () => "token");
    api.onRequestClerkToken(() => {
      throw new Error("signed out");
    });
    push("desktop:request-clerk-token");
    await expect.poll(() => sent).toHaveLength(2);
    expect(sent).toContainEqual(["desktop:clerk-token-response", "token"]);
    expect(sent).toContainEqual(["desktop:clerk-token-response", null]);

    stop();
    stop();
    push("desktop:request-clerk-token");
    await expect.poll(() => sent).toHaveLength(3);
  });
});

describe("registerRpcPortRelay", () => {
  function relay(href: string, payload: unknown) {
    const { bridge, push } = recordingBridge();
    const posted: unknown[][] = [];
    const { port1: port } = new MessageChannel();
    let isClosed = false;
    port.close = () => (isClosed = true);
    const page = {
      location: { href, origin: new URL(href).origin },
      postMessage: (...values: unknown[]) => {
        if (href.endsWith("/refuses")) throw new Error("DataCloneError");
        posted.push(values);
      },
    } as unknown as Window;
    registerRpcPortRelay(bridge, page);
    push("desktop:rpc-port");
    push("desktop:rpc-port", { values: [payload], ports: [port as MessagePort] });
    return { posted, port, isClosed };
  }

  it("passes the RPC port to the page's own origin, together with the request id", () => {
    const { posted, port } = relay("http://localhost:5173/a", { requestId: "7" });
    const origin = "http://localhost:5173";
    expect(posted).toEqual([[{ __halvexRpcPort: true, requestId: "7" }, origin, [port]]]);
    expect(relay("http://localhost/", { requestId: 7 }).posted[0]?.[0]).toEqual({
      __halvexRpcPort: true,
    });
  });

  it.each(["https://kelto.example/", "http://localhost/refuses"])(
    "closes an RPC port that must not or cannot be passed to %s",
    (href) => {
      expect(relay(href, null)).toMatchObject({ posted: [], isClosed: true });
    },
  );
});
