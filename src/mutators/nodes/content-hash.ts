import { sha256Hex } from "../../base/hashing.ts";

/** Taken over the fields in their given order, so whoever builds a spec must keep to one. */
export function contentHashOf(spec: unknown): string {
  return sha256Hex(JSON.stringify(spec));
}
