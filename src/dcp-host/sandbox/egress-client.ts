/** The sandbox's end of the egress bridge: asks the main process to send each HTTP request. */
import { Data, Option, Schema } from "effect";
import { isObjectRecord } from "../../base/untyped-values.ts";
import {
  closeBridgeClient,
  createBridgeClientState,
  sendBridgeRequest,
} from "../../contract/helper-transport/side-bridge.ts";
import { createHostFetchRejection } from "../../dcp/host-fetch/render.ts";
import type { DcpHostFetchResponse } from "../../dcp/host-fetch/requests.ts";
import type { ParentChannel } from "../../platform/desktop.ts";
import { DcpEgressBridgeReply, EGRESS_BRIDGE_PORT } from "../protocol.ts";

export class DcpEgressBridgeUnavailableError extends Data.TaggedError(
  "DcpEgressBridgeUnavailableError",
)<{ readonly message: string }> {}

export interface DcpEgressBridgeClient {
  /** Waits until the bridge is connected. `request` comes from the plugin, unvalidated. */
  hostFetch(executionId: string, request: unknown): Promise<DcpHostFetchResponse>;
  close(): void;
}

/**
 * Must be called before the process reports that it is ready, because the main process then sends
 * the bridge's port.
 */
export function openEgressBridgeClient(parent: ParentChannel | undefined): DcpEgressBridgeClient {
  if (parent === undefined) {
    const message = "The DCP egress bridge requires the parent port of a helper process.";
    throw new DcpEgressBridgeUnavailableError({ message });
  }
  const state = createBridgeClientState();
  const receive = (reply: unknown) => {
    if (!isObjectRecord(reply) || typeof reply["id"] !== "string") return;
    state.pending.get(reply["id"])?.resolve(reply);
  };
  const stops = [
    parent.on("message", ({ data, ports: [port] }) => {
      if (!isObjectRecord(data) || data["kind"] !== EGRESS_BRIDGE_PORT) return;
      if (port === undefined || state.port !== undefined) return;
      state.port = port;
      stops.push(port.on("message", receive));
      port.start();
      state.ready.resolve(port);
    }),
  ];
  return {
    async hostFetch(executionId, request) {
      const sent = sendBridgeRequest(state, "dcp-egress", (id) => ({ id, executionId, request }));
      const reply = Option.getOrThrowWith(
        Schema.decodeUnknownOption(DcpEgressBridgeReply)(await sent),
        () =>
          createHostFetchRejection(
            "InvalidRequest",
            "The host egress bridge returned a malformed response.",
          ),
      );
      if (reply.ok) return reply.result;
      throw reply.error;
    },
    close() {
      const error = new DcpEgressBridgeUnavailableError({ message: "DCP egress bridge closed." });
      closeBridgeClient({ state, stops, error });
    },
  };
}
