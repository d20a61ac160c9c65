import { Effect } from "effect";
import { expect, it, vi } from "vitest";
import { loopbackServer } from "../../base/testing/loopback-server.ts";
import {
  captureLog,
  setUpTestAgentApplication,
  testContext,
} from "../runtimes/testing/test-agent-application.ts";
import { byokFallbackPolicyFor, GatewayConfig, layer } from "./gateway.ts";

it.each([
  { status: 200, body: '{"tier":"dedicated"}', policy: "standard" },
  { status: 200, body: '{"tier":"gold"}', policy: "gateway-failure" },
  { status: 200, body: "", policy: "gateway-failure" },
  { status: 200, body: "<html>", policy: "gateway-failure" },
  { status: 502, body: "<html>", policy: "gateway-failure" },
  { status: 403, body: '{"error":{"code":"gateway_disabled"}}', policy: "gateway-disabled" },
  { status: 200, body: '{"tier":"shared"}', cliToken: "secret\ntoken", policy: "gateway-failure" },
])(
  "if the gateway answers with the status $status and the text $body, the fallback policy is $policy",
  async ({ status, body, cliToken = "secret", policy }) => {
    setUpTestAgentApplication();
    const log = captureLog();
    const { port } = await loopbackServer(({ url, headers }, response) => {
      const isRight = url === "/api/llm/status" && headers.authorization === "Bearer secret";
      response.writeHead(isRight ? status : 404).end(body);
    });
    vi.stubEnv("VITE_PORT", String(port));
    // The port of a local server URL is replaced by VITE_PORT, the port of this test's server.
    const context = testContext({ serverUrl: "http://127.0.0.1:3000", cliToken });
    const probe = Effect.flatMap(GatewayConfig, (gateway) => gateway.probe(context));
    expect(byokFallbackPolicyFor(await Effect.runPromise(Effect.provide(probe, layer)))).toBe(
      policy,
    );
    expect(log()).not.toContain("secret");
  },
);
