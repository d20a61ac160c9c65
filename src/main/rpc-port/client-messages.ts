/**
 * Checks what arrives on the page's RPC port. The page is not trusted: messages of an unknown shape
 * are ignored, and frames that could exhaust the memory are refused before they are decoded.
 */
import type { FromClientEncoded } from "@effect/rpc/RpcMessage";
import { Schema } from "effect";

export const RPC_MAX_FRAME_BYTES = 1_048_576;
export const RPC_REQUEST_ID_MAX_DIGITS = 32;
export const RPC_MAX_IN_FLIGHT_REQUESTS = 256;

const RequestId = Schema.String.pipe(
  Schema.pattern(new RegExp(`^[0-9]{1,${RPC_REQUEST_ID_MAX_DIGITS}}$`)),
);
const OptionalString = Schema.optional(Schema.String);

/** Does not check the payload, because each operation has its own schema for that. */
const ClientMessage = Schema.Union(
  Schema.Struct({
    _tag: Schema.Literal("Request"),
    id: RequestId,
    tag: Schema.String,
    headers: Schema.Array(Schema.Tuple(Schema.String, Schema.String)),
    traceId: OptionalString,
    spanId: OptionalString,
    sampled: Schema.optional(Schema.Boolean),
  }),
  Schema.Struct({ _tag: Schema.Literal("Ack", "Interrupt"), requestId: RequestId }),
  Schema.Struct({ _tag: Schema.Literal("Ping", "Eof") }),
);

export const isValidRpcClientMessage = Schema.is(ClientMessage) as unknown as (
  message: unknown,
) => message is FromClientEncoded;

/** Removes leading zeros, because the server takes 007 and 7 for the same request. */
export function canonicalRpcRequestId(id: string): string {
  return BigInt(id).toString();
}

/**
 * The MsgPack extension types that Effect's RPC client writes: `undefined` and the declaration of a
 * record.
 */
const CLIENT_EXTENSIONS = [0x00, 0x72];

/**
 * Refuses frames that would harm the decoder. It allocates memory for the length that a list or map
 * declares, so a frame of 40 bytes could take gigabytes. Therefore all lists and maps together may
 * declare no more entries than the frame has bytes. Extension types that the client never writes
 * are refused, because they move the decoder's read position to bytes that were not checked.
 */
export function isSafeToDecode(frame: Uint8Array): boolean {
  const view = new DataView(frame.buffer, frame.byteOffset, frame.byteLength);
  let at = 0;
  let announced = 0;
  const readLength = (bytes: number): number => {
    if (at + bytes > frame.length) return Infinity;
    const length =
      bytes === 1 ? view.getUint8(at) : bytes === 2 ? view.getUint16(at) : view.getUint32(at);
    at += bytes;
    return length;
  };
  while (at < frame.length && announced <= frame.length) {
    const token = view.getUint8(at++);
    let skip = 0; // length of a text, number, byte array or extension
    if (token < 0x80 || token >= 0xe0) continue; // a small number, or a record declared before
    if (token < 0x90) announced += 2 * (token & 15);
    else if (token < 0xa0) announced += token & 15;
    else if (token < 0xc0) skip = token & 31;
    else if (token >= 0xde) announced += 2 * readLength(token === 0xde ? 2 : 4);
    else if (token >= 0xdc) announced += readLength(token === 0xdc ? 2 : 4);
    else if (token >= 0xd9) skip = readLength(1 << (token - 0xd9));
    else if (token === 0xd4 && CLIENT_EXTENSIONS.includes(frame[at]!)) skip = 2;
    else if (token >= 0xd4) return false;
    else if (token >= 0xcc) skip = 1 << ((token - 0xcc) & 3);
    else if (token >= 0xca) skip = token === 0xca ? 4 : 8;
    else if (token >= 0xc7) return false;
    else if (token >= 0xc4) skip = readLength(1 << (token - 0xc4));
    at += skip;
  }
  return announced <= frame.length && at <= frame.length;
}
