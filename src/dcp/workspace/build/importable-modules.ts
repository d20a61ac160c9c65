/**
 * Lists the modules that plugins can import in addition to their own files and packages, and finds
 * them. A release contains a file for each, which `dev/dcp-build-assets.ts` writes. In development
 * their sources are used.
 */
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { Effect } from "effect";
import { buildAssetPath, packageFile } from "./build-tools.ts";
import { EmbeddedAssets, realizeEmbeddedBuildAsset } from "./embedded-assets.ts";

/** In development this is `src/dcp/`. A release has no sources. */
const TOOLKIT_SOURCES = fileURLToPath(new URL("../../", import.meta.url));

export interface ImportableModule {
  /** The name under which plugins import the module. */
  readonly specifier: string;
  readonly path: string;
  /** The folders with the module's files. A build accepts imports from there. */
  readonly folders: readonly string[];
}

export const findImportableModules = Effect.forEach(
  [
    {
      specifier: "@halvex/dcp/authored-sources",
      assetName: "dcp-authored-sources-runtime",
      fileName: "authored-sources.mjs",
      findSource: () => toolkitSource("authored-sources-runtime.ts"),
    },
    {
      specifier: "@halvex/dcp/authored-sql-sources",
      assetName: "dcp-authored-sql-sources-runtime",
      fileName: "authored-sql-sources.mjs",
      findSource: () => toolkitSource("authored-sql-sources-runtime.ts"),
    },
    {
      specifier: "effect",
      assetName: "dcp-effect-runtime",
      fileName: "effect.mjs",
      findSource: () => {
        const path = packageFile("effect", "dist/esm/index.js");
        return path === undefined ? undefined : { path, folders: [dirname(path)] };
      },
    },
  ],
  Effect.fnUntraced(function* ({ specifier, assetName, fileName, findSource }) {
    const embedded = yield* EmbeddedAssets;
    const assetPath = embedded
      ? yield* realizeEmbeddedBuildAsset(embedded, { assetName, fileName, mode: 0o600 })
      : buildAssetPath(fileName);
    const asset = { path: assetPath, folders: [dirname(assetPath)] };
    const found = existsSync(assetPath) ? asset : (findSource() ?? asset);
    return { specifier, ...found } satisfies ImportableModule;
  }),
  { concurrency: "unbounded" },
);

function toolkitSource(name: string) {
  const path = join(TOOLKIT_SOURCES, "authored", name);
  // The toolkit's modules import from `src/dcp/` and `src/base/`, so a build must accept both.
  return existsSync(path)
    ? { path, folders: [TOOLKIT_SOURCES, join(TOOLKIT_SOURCES, "../base")] }
    : undefined;
}
