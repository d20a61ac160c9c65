/** Creates the fingerprint of a result that is simply reused until it has a certain age. */
import type { DcpFingerprint } from "../contract/fingerprint.ts";

export function ttlFingerprint(options: {
  readonly keyParts: readonly string[];
  readonly now: Date;
  readonly ttlSeconds: number;
}): DcpFingerprint {
  const { keyParts, now, ttlSeconds } = options;
  if (!Number.isFinite(ttlSeconds) || ttlSeconds < 0) {
    throw new RangeError("ttlSeconds must be finite and non-negative");
  }
  return {
    keyParts,
    strength: "ttl",
    observedAt: now.toISOString(),
    expiresAt: new Date(now.getTime() + ttlSeconds * 1_000).toISOString(),
  };
}
