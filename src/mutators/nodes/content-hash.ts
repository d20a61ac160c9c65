import { sha256Hex } from "../../base/hashing.ts";

/** The hash depends on the order of the fields, so code that builds specs must keep their order. */
export function contentHashOf(spec: unknown): string {
  return sha256Hex(JSON.stringify(spec));
}
