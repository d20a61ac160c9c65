import { RpcSerialization } from "@effect/rpc";
import { describe, expect, it } from "@effect/vitest";
import { Chunk, Effect, Exit, Fiber, Stream } from "effect";
import { QueryFailed } from "../../contract/desktop-contract/errors.ts";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import type { ScriptedPage } from "../../platform/testing/scripted-page.ts";
import { RPC_MAX_FRAME_BYTES } from "./client-messages.ts";
import type { DesktopRpcServices } from "./operations.ts";
import {
  desktopUpdateHubFromRpcServer,
  disposeDesktopRpcServer,
  startDesktopRpcServer,
} from "./server.ts";
import { connectToDesktopRpc } from "./testing/page-client.ts";

const failing = () => {
  throw new Error("/secret/path is damaged");
};
const services: DesktopRpcServices = {
  getInfo: () => ({ platform: "linux", arch: "x64", version: "1.0.0" }),
  getUpdateState: async () => ({ status: "idle", checkedAt: 5 }),
  readLocalCacheFile: async () => new Uint8Array([1, 2, 3]),
  getWarehouseHost: async () => ({
    discoverSnowflakeMetadataViaChild: async () => {
      throw new QueryFailed({ message: "host db.internal", sdkErrorName: "OperationFailedError" });
    },
    executeSnowflakeSchemaScan: () => new Promise(() => {}), // never answers
  }),
  listDcpPlugins: failing,
  isAutoSyncEnabled: () => true,
  setAutoSyncEnabled: failing,
  getCodeIndexingRun: async () => null,
  showNotification: failing,
  initDesktopZero: () => {},
};

/** A desktop with a running RPC server and a main window. `clock.time` is the server's time. */
const started = Effect.acquireRelease(
  Effect.promise(async () => {
    const desktop = createScriptedDesktop();
    const clock = { time: 0 };
    const page = await desktop.openPage("http://localhost:5173/");
    await startDesktopRpcServer({
      pageChannels: desktop.pageChannels,
      createPortPair: () => desktop.createPortPair(),
      getAllowedWebContentsId: () => page.id,
      now: () => clock.time,
      services,
    });
    return { desktop, clock, page };
  }),
  ({ desktop }) =>
    Effect.promise(async () => {
      await disposeDesktopRpcServer();
      desktop[Symbol.dispose]();
    }),
);

const portsOf = (page: ScriptedPage) =>
  page.received.filter(({ channel }) => channel === "desktop:rpc-port");
const ask = (page: ScriptedPage, requestId?: string): MessagePort | undefined => {
  const before = portsOf(page).length;
  page.bridge.send("desktop:rpc-port-request", ...(requestId === undefined ? [] : [requestId]));
  return portsOf(page)[before]?.ports[0];
};
const isClosed = (port: MessagePort) => {
  let closed = false;
  port.addEventListener("close", () => (closed = true));
  port.start();
  return () => expect.poll(() => closed).toBe(true);
};

describe("the page's RPC port", () => {
  it.scopedLive(
    "answers calls with results, or with errors without file paths and drivers' texts",
    () =>
      Effect.gen(function* () {
        const { page } = yield* started;
        const client = yield* connectToDesktopRpc(ask(page)!);
        const { capabilities } = yield* client.GetBridgeMeta();
        expect([capabilities.length, capabilities[0], capabilities.at(-1)]).toEqual([
          15,
          "GetBridgeMeta",
          "SubmitClerkToken",
        ]);
        expect(yield* client.ReadLocalCacheFile({ uri: "x" })).toEqual(new Uint8Array([1, 2, 3]));
        expect(yield* Effect.flip(client.SnowflakeDiscover({ account: "a" }))).toEqual(
          new QueryFailed({
            message: "Warehouse request failed",
            sdkErrorName: "OperationFailedError",
          }),
        );
        expect(yield* Effect.flip(client.ListDcpPlugins())).toMatchObject({
          reason: "Failed",
          message: "Failed to list plugins",
        });
        // `ShowNotification` declares no errors. So its error is a defect, which must end only this
        // call.
        const notice = { title: "t", body: null, actionUrl: null };
        expect(Exit.isFailure(yield* Effect.exit(client.ShowNotification(notice)))).toBe(true);
        expect(yield* client.autoSyncPref.get()).toEqual({ autoSyncEnabled: true });
      }),
  );

  it.scopedLive("streams the current update state first, then each change", () =>
    Effect.gen(function* () {
      const { page } = yield* started;
      const client = yield* connectToDesktopRpc(ask(page)!);
      const hub = yield* desktopUpdateHubFromRpcServer;
      yield* hub.setState({ status: "idle", checkedAt: 1 });
      const seen: unknown[] = [];
      const watching = yield* client.WatchUpdateState().pipe(
        Stream.tap((state) => Effect.sync(() => seen.push(state))),
        Stream.take(3),
        Stream.runCollect,
        Effect.fork,
      );
      yield* Effect.promise(() => expect.poll(() => seen.length).toBe(1));
      yield* hub.setState({ status: "idle", checkedAt: 2 });
      yield* hub.setState({ status: "idle", checkedAt: 3 });
      expect(Chunk.toReadonlyArray(yield* Fiber.join(watching))).toEqual(
        [1, 2, 3].map((checkedAt) => ({ status: "idle", checkedAt })),
      );
    }),
  );

  it.scopedLive("gives a port only to the main window's top frame, on a page of the product", () =>
    Effect.gen(function* () {
      const { desktop, page } = yield* started;
      const other = yield* Effect.promise(() => desktop.openPage("http://localhost:5173/"));
      const frame = { url: "http://localhost:5173/", isTop: false };
      page.bridgeOf(frame).send("desktop:rpc-port-request");
      page
        .bridgeOf({ url: "https://kelto.example/", isTop: true })
        .send("desktop:rpc-port-request");
      page.bridgeOf().send("desktop:rpc-port-request");
      expect(portsOf(page)).toEqual([]);
      expect(ask(other)).toBeUndefined();
      expect(ask(page)).toBeDefined();
    }),
  );

  it.scopedLive(
    "keeps only the newest port open, and ignores a request that is repeated at once",
    () =>
      Effect.gen(function* () {
        const { page, clock } = yield* started;
        const first = ask(page)!;
        const firstClosed = isClosed(first);
        clock.time = 100;
        expect(ask(page)).toBeUndefined();
        const second = ask(page, "x".repeat(64))!;
        expect(portsOf(page).at(-1)?.values).toEqual([{ requestId: "x".repeat(64) }]);
        yield* Effect.promise(firstClosed);
        clock.time = 400;
        const secondClosed = isClosed(second);
        const third = ask(page, "x".repeat(65))!;
        expect(portsOf(page).at(-1)?.values).toEqual([null]);
        yield* Effect.promise(secondClosed);
        const client = yield* connectToDesktopRpc(third);
        expect(yield* client.GetUpdateState()).toEqual({ status: "idle", checkedAt: 5 });
      }),
  );

  it.scopedLive("closes the port when the page reloads or crashes", () =>
    Effect.gen(function* () {
      const { page, clock } = yield* started;
      const reload = () => page.load("http://localhost:5173/");
      for (const leave of [reload, async () => page.crash()]) {
        const port = ask(page)!;
        const closed = isClosed(port);
        page.navigateInPage("http://localhost:5173/#part");
        const client = yield* connectToDesktopRpc(port);
        yield* client.GetInfo();
        yield* Effect.promise(leave);
        expect(ask(page)).toBeDefined(); // at once, as a new document's first script does
        yield* Effect.promise(closed);
        clock.time += 1000;
      }
    }),
  );

  describe("when the page misbehaves", () => {
    const pack = (message: unknown) =>
      new Uint8Array(RpcSerialization.msgPack.unsafeMake().encode(message) as Uint8Array);
    const unpack = (frame: Uint8Array) => RpcSerialization.msgPack.unsafeMake().decode(frame)[0];
    const request = (
      id: string,
      tag = "SnowflakeSchemaScan",
      payload: unknown = { account: "a" },
    ) => ({
      _tag: "Request",
      id,
      tag,
      payload,
      headers: [],
    });

    it.scopedLive("ignores invalid messages and keeps the port open", () =>
      Effect.gen(function* () {
        const { page } = yield* started;
        const port = ask(page)!;
        const answered: unknown[] = [];
        port.onmessage = ({ data }) => answered.push(unpack(data as Uint8Array));
        const hugeList = Buffer.from("dd" + "ffffffff", "hex");
        const frames = [
          hugeList,
          // MsgPack extensions that the client never writes, in each of their encodings.
          ...[new Date(0), new Date(-1)].map((at, id) =>
            pack({ ...request(`${id}`, "GetInfo"), payload: undefined, at }),
          ),
          Buffer.concat([pack(request("5", "GetInfo", null)), Buffer.from("d4730090", "hex")]),
          Buffer.from("c1", "hex"),
          ...[
            null,
            7,
            { _tag: "Unknown" },
            request("x"),
            request("1".repeat(33)),
            request("-1"),
          ].map(pack),
          pack({ ...request("2"), headers: [["a", "b", "c"]] }),
          pack(request("0042")), // never answered, so the id 42 stays in use
          pack(request("42", "GetInfo", undefined)),
          pack(request("43", "GetInfo", undefined)),
        ];
        for (const frame of frames) port.postMessage(new Uint8Array(frame));
        yield* Effect.promise(() => expect.poll(() => answered.length).toBeGreaterThan(0));
        expect(answered).toMatchObject([{ _tag: "Exit", requestId: "43" }]);
      }),
    );

    it.scopedLive(
      "closes the port after a huge frame or too many requests, and gives out a new one",
      () =>
        Effect.gen(function* () {
          const { page, clock } = yield* started;
          const largest = ask(page)!;
          const largestClosed = isClosed(largest);
          largest.postMessage(new Uint8Array(RPC_MAX_FRAME_BYTES));
          const client = yield* connectToDesktopRpc(largest);
          yield* client.GetInfo();
          largest.postMessage(new Uint8Array(RPC_MAX_FRAME_BYTES + 1));
          yield* Effect.promise(largestClosed);

          clock.time = 1000;
          const busy = ask(page)!;
          const busyClosed = isClosed(busy);
          let isOpen = true;
          busy.addEventListener("close", () => (isOpen = false));
          for (let id = 0; id < 256; id++) {
            busy.postMessage(pack(request(String(id))));
            if (id % 50 === 0) yield* Effect.sleep("5 millis");
          }
          yield* Effect.sleep("50 millis");
          expect(isOpen).toBe(true);
          busy.postMessage(pack(request("256")));
          yield* Effect.promise(busyClosed);

          clock.time = 2000;
          const next = yield* connectToDesktopRpc(ask(page)!);
          expect(yield* next.GetInfo()).toMatchObject({ platform: "linux" });
        }),
    );

    it.scopedLive("gives out a new port that works after the old one ended with `Eof`", () =>
      Effect.gen(function* () {
        const { page, clock } = yield* started;
        const port = ask(page)!;
        for (const message of [request("1"), { _tag: "Eof" }, request("2"), { _tag: "Ping" }]) {
          port.postMessage(pack(message));
        }
        yield* Effect.sleep("20 millis");
        clock.time = 1000;
        const next = yield* connectToDesktopRpc(ask(page)!);
        expect(yield* next.GetInfo()).toMatchObject({ platform: "linux" });
      }),
    );
  });
});
