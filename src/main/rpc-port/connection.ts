/**
 * Connects the page's message port with the RPC server. Only one port is open at a time, and the
 * size of frames and the number of open requests are limited. A page that exceeds a limit loses its
 * port, and can ask for a new one.
 */
import { RpcSerialization, RpcServer } from "@effect/rpc";
import type { FromClientEncoded, FromServerEncoded } from "@effect/rpc/RpcMessage";
import { Context, Effect, Exit, Layer, Mailbox, Queue } from "effect";
import type { Port, Stop } from "../../platform/desktop.ts";
import {
  canonicalRpcRequestId,
  isSafeToDecode,
  isValidRpcClientMessage,
  RPC_MAX_FRAME_BYTES,
  RPC_MAX_IN_FLIGHT_REQUESTS,
} from "./client-messages.ts";

/** Accepts each new port of a page. The new port replaces the one in use. */
export class DesktopRpcPortHandoff extends Context.Tag("kelto/DesktopRpcPortHandoff")<
  DesktopRpcPortHandoff,
  { readonly bind: (port: Port) => void }
>() {}

/**
 * The id of the request that is being handed to the server. A `Defect` reply does not name its
 * request, so without this id the request would count as in flight for ever.
 */
class SourceRequestId extends Context.Reference<SourceRequestId>()(
  "kelto/desktop/requestless-defect-source-request-id",
  { defaultValue: (): string | undefined => undefined },
) {}

interface Connection {
  readonly clientId: number;
  readonly port: Port;
  readonly encoder: RpcSerialization.Parser;
  /** Canonical ids of the accepted requests that have no final answer yet. */
  readonly inFlight: Set<string>;
  readonly stops: Stop[];
}

const make = Effect.gen(function* () {
  const serialization = yield* RpcSerialization.RpcSerialization;
  const inbound = yield* Queue.dropping<{ clientId: number; message: FromClientEncoded }>(
    RPC_MAX_IN_FLIGHT_REQUESTS,
  );
  const bound = yield* Queue.dropping<void>(1);
  const disconnects = yield* Mailbox.make<number>();
  let waiting: Port | undefined; // given to `bind`, but not in use yet
  let current: Connection | undefined;
  let lastClientId = -1;
  let isClosed = false;

  const bind = (port: Port) => {
    if (isClosed) return port.close();
    waiting?.close();
    waiting = port;
    Queue.unsafeOffer(bound, undefined);
  };

  const attach = () => {
    const port = waiting;
    waiting = undefined;
    if (port === undefined) return;
    if (current !== undefined) close(current);
    const connection: Connection = {
      clientId: ++lastClientId,
      port,
      encoder: serialization.unsafeMake(),
      inFlight: new Set(),
      stops: [],
    };
    current = connection;
    connection.stops.push(
      port.on("message", (data) => receive(connection, data)),
      port.on("close", () => close(connection)),
    );
    port.start();
  };

  const close = (connection: Connection) => {
    if (current !== connection) return;
    current = undefined;
    connection.stops.forEach((stop) => stop());
    disconnects.unsafeOffer(connection.clientId); // ends the client's requests and streams
    connection.port.close();
  };

  const receive = (connection: Connection, data: unknown) => {
    if (current !== connection) return;
    const isText = typeof data === "string";
    if (!isText && !(data instanceof Uint8Array)) return;
    if ((isText ? Buffer.byteLength(data) : data.length) > RPC_MAX_FRAME_BYTES) {
      console.warn("[desktop-rpc] closing oversized IPC frame");
      return close(connection);
    }
    for (const message of decode(isText ? Buffer.from(data) : data)) {
      if (!isValidRpcClientMessage(message)) continue;
      if (admit(connection, message) === "overloaded") {
        console.warn("[desktop-rpc] closing overloaded IPC port");
        return close(connection);
      }
    }
  };

  /** Uses a new decoder for each frame, because each frame declares its own MsgPack records. */
  const decode = (frame: Uint8Array): readonly unknown[] => {
    if (!isSafeToDecode(frame)) return [];
    try {
      return serialization.unsafeMake().decode(frame);
    } catch {
      return [];
    }
  };

  const admit = ({ clientId, inFlight }: Connection, sent: FromClientEncoded) => {
    let message = sent;
    if (sent._tag === "Request") {
      const id = canonicalRpcRequestId(sent.id);
      if (inFlight.has(id)) return "dropped";
      if (inFlight.size >= RPC_MAX_IN_FLIGHT_REQUESTS) return "overloaded";
      inFlight.add(id);
      message = { ...sent, id };
    }
    return Queue.unsafeOffer(inbound, { clientId, message }) ? "admitted" : "overloaded";
  };

  const answer = (clientId: number, reply: FromServerEncoded, sourceId: string | undefined) => {
    const connection = current;
    if (connection?.clientId !== clientId) return;
    if (reply._tag === "Exit") connection.inFlight.delete(reply.requestId);
    if (reply._tag === "Defect" && sourceId !== undefined) connection.inFlight.delete(sourceId);
    try {
      const frame = connection.encoder.encode(reply);
      // Copy the frame: it is a view into the encoder's buffer, which would be sent as a whole.
      connection.port.postMessage(typeof frame === "string" ? frame : new Uint8Array(frame!));
    } catch {
      close(connection);
    }
  };

  const protocol = yield* RpcServer.Protocol.make(
    Effect.fnUntraced(function* (writeRequest) {
      const dispatchOne = Effect.gen(function* () {
        const { clientId, message } = yield* Queue.take(inbound);
        const connection = current;
        if (connection?.clientId !== clientId) return;
        const id = message._tag === "Request" ? message.id : undefined;
        const handedOver = yield* writeRequest(clientId, message).pipe(
          Effect.provideService(SourceRequestId, id),
          Effect.exit, // the server may interrupt this message, but the loop must go on
        );
        if (Exit.isFailure(handedOver) && id !== undefined) connection.inFlight.delete(id);
      });
      yield* Effect.forkScoped(Effect.forever(dispatchOne));
      yield* Effect.forkScoped(
        Effect.forever(Effect.andThen(Queue.take(bound), Effect.sync(attach))),
      );
      return {
        disconnects,
        send: (clientId, reply) =>
          Effect.map(SourceRequestId, (sourceId) => answer(clientId, reply, sourceId)),
        end: () => Effect.void,
        clientIds: Effect.sync(() => new Set(current === undefined ? [] : [current.clientId])),
        initialMessage: Effect.succeedNone,
        supportsAck: true,
        supportsTransferables: false,
        supportsSpanPropagation: true,
      };
    }),
  );
  yield* Effect.addFinalizer(() =>
    Effect.sync(() => {
      isClosed = true;
      waiting?.close();
      if (current !== undefined) close(current);
    }),
  );
  return Context.make(RpcServer.Protocol, protocol).pipe(
    Context.add(DesktopRpcPortHandoff, { bind }),
  );
});

export const layerRpcPortProtocol: Layer.Layer<RpcServer.Protocol | DesktopRpcPortHandoff> =
  Layer.scopedContext(make).pipe(Layer.provide(RpcSerialization.layerMsgPack));
