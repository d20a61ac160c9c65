/**
 * The main process's end of the egress bridge: it hands the requests of one sandbox process to the
 * broker.
 */
import { Either, ParseResult, Schema } from "effect";
import { isObjectRecord } from "../../base/untyped-values.ts";
import { createHostFetchRejection } from "../../dcp/host-fetch/render.ts";
import type { Port } from "../../platform/desktop.ts";
import { DcpEgressBridgeError, DcpEgressBridgeRequest } from "../protocol.ts";
import { type DcpHostEgress, failureForPlugin } from "./broker.ts";

/** Returns the function that closes the bridge. Answers that come later are dropped. */
export function openEgressBridge(port: Port, broker: Pick<DcpHostEgress, "execute">): () => void {
  let isOpen = true;
  async function answer(message: unknown): Promise<void> {
    const id = isObjectRecord(message) ? message["id"] : undefined;
    const outcome = await execute(message, broker).then(
      (result) => ({ ok: true, result }),
      (error: unknown) => ({ ok: false, error: toEgressBridgeError(error) }),
    );
    if (isOpen && typeof id === "string") port.postMessage({ id, ...outcome });
  }
  const stopListening = port.on("message", (message) => void answer(message));
  port.start();
  return () => {
    if (!isOpen) return;
    isOpen = false;
    stopListening();
    port.close();
  };
}

async function execute(message: unknown, broker: Pick<DcpHostEgress, "execute">) {
  const call = Schema.decodeUnknownEither(DcpEgressBridgeRequest)(message);
  if (Either.isRight(call)) return await broker.execute(call.right);
  console.warn("[dcp-egress-bridge] Ignoring malformed request");
  const [issue] = ParseResult.ArrayFormatter.formatErrorSync(call.left);
  // Leaves out the path's first part, `request`. It belongs to the message around the plugin's
  // request, which the plugin does not know.
  const where = issue?.path.slice(1).map(String).join(".") || "its top";
  throw createHostFetchRejection(
    "InvalidRequest",
    `The host fetch request is malformed at ${where}.`,
  );
}

function toEgressBridgeError(error: unknown) {
  return Schema.encodeSync(DcpEgressBridgeError)(failureForPlugin(error));
}
