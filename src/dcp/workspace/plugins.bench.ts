/** Measures how long a plugin takes to build, to validate and to load into an isolate. */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Effect } from "effect";
import { median } from "../../base/testing/median.ts";
import { inBareIsolate } from "../testing/bare-isolate.ts";
import { buildPluginArtifact } from "./build/build-plugin.ts";
import { writeSamplePlugin } from "./testing/sample-plugin.ts";
import { validatePluginDirectory } from "./validation/validate-plugin.ts";

const pluginPath = await mkdtemp(join(tmpdir(), "kelto-bench-"));
await Effect.runPromise(
  writeSamplePlugin(pluginPath, {
    // Most of a plugin's size is the schema library.
    "src/index.ts": `import { Schema } from "effect";
      export { default as manifest } from "../manifest.json";
      export const connectors = [Schema.decodeUnknownSync(Schema.String)("ready")];`,
  }),
);

await measure("build a small plugin", 1_000, () =>
  Effect.runPromise(buildPluginArtifact({ pluginPath })),
);
await measure("validate it", 500, () => Effect.runPromise(validatePluginDirectory({ pluginPath })));
const plugin = await readFile(join(pluginPath, "build/dist/index.mjs"), "utf8");
await measure("load it in a fresh isolate", 100, () =>
  inBareIsolate(plugin, "({ connectors }) => connectors"),
);
await rm(pluginPath, { recursive: true });

/** Prints the median time of five runs. */
async function measure(name: string, aimMs: number, run: () => unknown): Promise<void> {
  const times: number[] = [];
  for (let round = 0; round < 5; round++) {
    const startedAt = performance.now();
    await run();
    times.push(performance.now() - startedAt);
  }
  const middleMs = median(times);
  console.log(`${name}: ${middleMs.toFixed(0)} ms (aim: ${aimMs} ms)`);
}
