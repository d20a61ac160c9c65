/** Which providers a runtime's OpenCode knows, and to which of them the user is connected. */
import { Schema } from "effect";
import type { ProviderRuntimeState } from "../providers/models.ts";
import type { OpencodeProvider } from "./client-manager.ts";

export class ProviderStatusLoadError extends Schema.TaggedError<ProviderStatusLoadError>()(
  "ProviderStatusLoadError",
  { message: Schema.String },
) {}

/** A long limit, because the first request to a server also loads its plugins. */
export const PROVIDER_REQUEST_LIMIT_MS = 120_000;

export async function loadProviderRuntimeState(
  provider: OpencodeProvider,
): Promise<ProviderRuntimeState> {
  const client = await provider.getClientManager().getClient();
  const { data, error } = await client.provider.list(
    {},
    { signal: AbortSignal.timeout(PROVIDER_REQUEST_LIMIT_MS) },
  );
  if (!data) {
    const detail =
      error instanceof Error
        ? error.message
        : (JSON.stringify(error) ?? "unknown provider list error");
    throw new ProviderStatusLoadError({
      message: `[LocalAgentServer] Failed to load provider status: ${detail}`,
    });
  }
  return {
    availableProviderIds: new Set(data.all.map(({ id }) => id)),
    connectedProviderIds: new Set(data.connected),
    defaultModels: data.default,
  };
}
