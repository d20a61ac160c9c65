/** Copies values as the road between a page and the main process does. */
import { makeValuePacker } from "../chromium/page/values.ts";

const { pack, unpack } = makeValuePacker();

export function copyValues(values: readonly unknown[]): unknown[] {
  const { text, bytes } = pack(values);
  return unpack({ text, bytes: bytes.map((piece) => piece.slice()) });
}
