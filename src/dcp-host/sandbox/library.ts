/** Runs the effects and schemas with which a connector may answer, inside its isolate. */
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import type ivm from "isolated-vm";
import { buildAssetPath } from "../../dcp/workspace/build/build-tools.ts";

const TIMERS = `
  let wait;
  let last = 0;
  const live = new Map();
  export const useWait = (given) => void (wait = given);
  export function setTimeout(run, ms = 0) {
    const id = ++last;
    live.set(id, run);
    wait(ms).then(() => live.delete(id) && run());
    return id;
  }
  export const clearTimeout = (id) => void live.delete(id);`;
const RUNNER = `
  import * as Cause from "./Cause.js";
  import * as Clock from "./Clock.js";
  import * as Effect from "./Effect.js";
  import * as Exit from "./Exit.js";
  import * as Scheduler from "./Scheduler.js";
  import * as Schema from "./Schema.js";
  export { useWait } from "timers";
  const [clock, scheduler] = [Clock.make(), new Scheduler.MixedScheduler(2048)];
  export async function run(effect) {
    const exit = await Effect.runPromiseExit(Effect.withScheduler(Effect.withClock(effect, clock), scheduler));
    if (Exit.isSuccess(exit)) return exit.value;
    throw Cause.squash(exit.cause);
  }
  export const decode = (schema, value) => run(Schema.decodeUnknown(schema)(value));`;

/**
 * Loads the effect library into an isolate, from its own files. It gets timers, which plugin code
 * does not have: with the plugin's own copy, a long effect never ends.
 */
export async function loadLibrary(isolate: ivm.Isolate, context: ivm.Context) {
  const bundled = buildAssetPath("node_modules/effect/package.json"); // absent when run from source
  const found = existsSync(bundled)
    ? bundled
    : createRequire(import.meta.url).resolve("effect/package.json");
  const folder = join(dirname(found), "dist/esm");
  const texts = new Map([
    ["timers", TIMERS],
    ["runner", RUNNER],
    ["fast-check", "export {}"],
  ]);
  const modules = new Map<string, Promise<ivm.Module>>();
  const paths = new Map<ivm.Module, string>();
  async function compile(path: string) {
    const text = texts.get(path) ?? (await readFile(join(folder, path), "utf8"));
    return isolate.compileModule(
      path === "timers" ? text : `import { setTimeout, clearTimeout } from "timers";${text}`,
    );
  }
  async function load(name: string, importer = "") {
    const path = name.startsWith(".") ? join(dirname(importer), name) : name;
    if (!modules.has(path)) modules.set(path, compile(path));
    const module = await modules.get(path)!;
    paths.set(module, path);
    return module;
  }
  const runner = await load("runner");
  await runner.instantiate(context, (name, importer) => load(name, paths.get(importer)));
  await runner.evaluate({ promise: true });
  return runner.namespace.derefInto();
}
