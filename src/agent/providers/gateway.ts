/**
 * Checks whether an agent can use the gateway, the product's service for AI models. If not, tells
 * whether the gateway is disabled or has failed.
 */
import { Context, Effect, Layer, Schema } from "effect";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { isObjectRecord } from "../../base/untyped-values.ts";
import { normalizeServerUrl } from "../cloud/server-url.ts";
import type { ByokFallbackPolicy, GatewayProbeResult, LocalAgentContext } from "../records.ts";

export class GatewayConfig extends Context.Tag("LocalAgentServer/GatewayConfig")<
  GatewayConfig,
  { readonly probe: (context: LocalAgentContext) => Effect.Effect<GatewayProbeResult> }
>() {}

class GatewayProbeError extends Schema.TaggedError<GatewayProbeError>()("GatewayProbeError", {
  message: Schema.String,
  cause: Schema.Defect,
}) {}

const PROBE_LIMIT_MS = 10_000;
const UNAVAILABLE: GatewayProbeResult = { _tag: "unavailable" };

export const layer = Layer.succeed(GatewayConfig, {
  probe: (context) =>
    Effect.tryPromise({
      try: () => askStatus(context),
      catch: (cause) => new GatewayProbeError({ message: "LLM proxy status probe failed", cause }),
    }).pipe(
      Effect.catchTag("GatewayProbeError", (error) => {
        // Removes the token, which the message quotes if it is not a valid header value.
        const message = errorMessageWithCause(error).replaceAll(
          context.cliToken.trim() || "[token]",
          "[token]",
        );
        const warning = `[LocalAgentServer] LLM proxy status fetch threw — gateway unavailable: ${message}`;
        return Effect.as(Effect.logWarning(warning), UNAVAILABLE);
      }),
      Effect.withSpan("GatewayConfig.probe"),
    ),
});

/**
 * Returns whether the gateway has failed or is disabled. `probe` is undefined if the gateway is not
 * wanted, or if the runtime has no agent.
 */
export function byokFallbackPolicyFor(probe: GatewayProbeResult | undefined): ByokFallbackPolicy {
  if (probe?._tag !== "unavailable") return "standard";
  return probe.reason === "gateway_disabled" ? "gateway-disabled" : "gateway-failure";
}

async function askStatus({ serverUrl, cliToken }: LocalAgentContext): Promise<GatewayProbeResult> {
  const base = `${normalizeServerUrl(serverUrl)}/api/llm`;
  const response = await fetch(`${base}/status`, {
    headers: { Authorization: `Bearer ${cliToken}` },
    signal: AbortSignal.timeout(PROBE_LIMIT_MS),
  });
  if (!response.ok) {
    const reason = member(member(await response.json().catch(() => undefined), "error"), "code");
    console.warn(
      `[LocalAgentServer] LLM proxy status HTTP ${response.status} ${response.statusText} — gateway unavailable`,
      { reason },
    );
    if (reason === "gateway_disabled") return { _tag: "unavailable", reason };
    return response.status === 429 ? { _tag: "unavailable", isRateLimited: true } : UNAVAILABLE;
  }
  const body = await response.text();
  if (body === "") return UNAVAILABLE;
  const tier = member(JSON.parse(body), "tier");
  if (tier !== "shared" && tier !== "dedicated") {
    console.warn(
      "[LocalAgentServer] LLM proxy status response missing expected fields — gateway unavailable",
      { tier },
    );
    return UNAVAILABLE;
  }
  return { _tag: "available", config: { authToken: cliToken, openaiBaseUrl: `${base}/v1`, tier } };
}

const member = (value: unknown, name: string) => (isObjectRecord(value) ? value[name] : undefined);
