/*
 * Takes each fixture connector through normalizing, executing and rendering with a fixed time. The
 * manifest and the result are decoded with the contract's schemas, which throw if the shape is
 * wrong.
 */
import { Schema } from "effect";
import { describe, expect, it } from "vitest";
import { DcpConnectorManifest } from "../contract/connector-manifest.ts";
import { DcpExecutionResult } from "../contract/execution.ts";
import {
  noneFixtureConnector,
  strongFixtureConnector,
  ttlFixtureConnector,
  weakFixtureConnector,
} from "./fixture-connectors.ts";

const now = new Date("2026-01-01T00:00:00.000Z");

describe("fixture connectors", () => {
  // The first two key parts are constants. The other two follow from `now`: 300 seconds after it,
  // and the time itself.
  it.each([
    [strongFixtureConnector, "content-sha256:fixture-v1"],
    [weakFixtureConnector, "watermark:2026-05-01T00:00:00.000Z"],
    [ttlFixtureConnector, "ttl-expires:2026-01-01T00:05:00.000Z"],
    [noneFixtureConnector, "observed:2026-01-01T00:00:00.000Z"],
  ])("follows the connector contract (case %#)", (connector, keyPart) => {
    const { sources } = Schema.decodeUnknownSync(DcpConnectorManifest)(connector.manifest);
    const input = connector.normalizeInput({ dataset: " Sales ", limit: 1 });
    const result = Schema.decodeUnknownSync(DcpExecutionResult)(connector.execute(input, { now }));

    expect(connector.render(input)).toBe("fixture://sales");
    expect(result.rows).toEqual([{ id: "row_1", value: 1 }]);
    expect(result.metadata?.rowCount).toBe(1);
    expect(result.fingerprint.keyParts).toEqual(["dataset:sales", keyPart]);
    // The strength that a result reports must be the one its manifest promises.
    expect(result.fingerprint.strength).toBe(sources[0]?.cachePolicy.defaultStrength);
  });
});
