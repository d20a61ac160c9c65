/** Identifies a request: with a line of text for people, and with a fingerprint for caches. */
import type { DcpFingerprint } from "../../contract/fingerprint.ts";
import { ttlFingerprint } from "../../kit/ttl-fingerprint.ts";
import type { FirstPartyContext } from "./connector.ts";
import { isoTimestamp } from "./time.ts";

type Scalar = string | number | boolean;

/** Returns the heading, followed by `name=value` for each item that is set. */
export function contentLine(
  heading: string,
  items: Readonly<Record<string, Scalar | readonly string[] | null | undefined>>,
): string {
  const words = Object.entries(items).flatMap(([name, value]) => {
    if (value === undefined || value === null || value === "") return [];
    if (typeof value !== "object") return [`${name}=${value}`];
    return value.length === 0 ? [] : [`${name}=[${value.join()}]`];
  });
  return [heading, ...words].join(" ");
}

export function keyParts(parts: Readonly<Record<string, Scalar>>): string[] {
  return Object.entries(parts).map(([name, value]) => `${name}:${value}`);
}

export function expiringFingerprint(
  { now }: FirstPartyContext,
  ttlSeconds: number,
  parts: Readonly<Record<string, Scalar>>,
): DcpFingerprint {
  return ttlFingerprint({ keyParts: keyParts(parts), now, ttlSeconds });
}

/** Returns the requested time to live, unless it is negative or ends after the last valid date. */
export function usableTtl(
  { now }: FirstPartyContext,
  seconds: number | undefined,
): number | undefined {
  const usable =
    typeof seconds === "number" &&
    seconds >= 0 &&
    isoTimestamp(now.getTime() + seconds * 1_000) !== null;
  return usable ? seconds : undefined;
}
