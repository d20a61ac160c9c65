/** Loads the effect library into the isolate of a plugin that uses effects or schemas. */
import { readFile } from "node:fs/promises";
import type ivm from "isolated-vm";

/** Bundled from `effects.ts`, beside the script of the sandbox process. */
const SCRIPT = new URL("plugin-effects.js", import.meta.url);

export async function loadLibrary(isolate: ivm.Isolate, context: ivm.Context) {
  const library = await isolate.compileModule(await readFile(SCRIPT, "utf8"));
  await library.instantiate(context, (name) => {
    throw new Error(`The effect library imports ${name}`);
  });
  await library.evaluate({ promise: true });
  return library.namespace.derefInto();
}
