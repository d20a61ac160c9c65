/**
 * Provides build assets that are embedded in the application's own executable. The bundler needs
 * real files, so each asset is copied once into a cache, in a folder that is named after its
 * digest.
 */
import { chmod, mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { getRawAsset, isSea } from "node:sea";
import { Context, Effect, Option } from "effect";
import { sha256Hex } from "../../../base/hashing.ts";
import {
  callFileSystem,
  resolveExistingPluginPath,
  writePluginFileAtomically,
} from "../plugin-files.ts";
import { hashWorkspaceFile } from "../workspace-json.ts";
import { DcpPluginBuildError } from "./errors.ts";

export interface AssetReader {
  readonly read: (name: string) => Uint8Array;
}

/** Reads embedded assets by name. Undefined if the application is not one single executable. */
export class EmbeddedAssets extends Context.Reference<EmbeddedAssets>()("dcp/EmbeddedAssets", {
  defaultValue: (): AssetReader | undefined =>
    isSea() ? { read: (name) => new Uint8Array(getRawAsset(name)) } : undefined,
}) {}

/** Returns the path of the asset's copy. Writes the copy if it is missing or damaged. */
export const realizeEmbeddedBuildAsset = Effect.fn("dcp.realizeEmbeddedBuildAsset")(function* (
  assets: AssetReader,
  asset: { readonly assetName: string; readonly fileName: string; readonly mode: number },
) {
  const { assetName, fileName, mode } = asset;
  if (!/^[a-z0-9][a-z0-9-]*$/.test(assetName)) {
    return yield* new DcpPluginBuildError({
      message: "Invalid DCP SEA asset name",
      cause: assetName,
    });
  }
  if (!/^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(fileName)) {
    return yield* new DcpPluginBuildError({
      message: "Invalid DCP SEA asset hash or file name",
      cause: fileName,
    });
  }
  const bytes = yield* Effect.try({
    try: () => assets.read(assetName),
    catch: (cause) =>
      new DcpPluginBuildError({ message: `Failed to read DCP SEA asset ${assetName}`, cause }),
  });
  const hash = sha256Hex(bytes);
  const cache = join(homedir(), ".cache", "kelto", "esbuild");
  yield* callFileSystem(() => mkdir(cache, { recursive: true, mode: 0o700 }));
  const cached = yield* Effect.option(hashWorkspaceFile(cache, hash, fileName));
  if (Option.getOrNull(cached) !== hash) {
    yield* writePluginFileAtomically({
      pluginRoot: cache,
      relativeSegments: [hash, fileName],
      data: bytes,
    });
  }
  const path = yield* resolveExistingPluginPath(cache, hash, fileName);
  yield* callFileSystem(() => chmod(path, mode));
  return path;
});
