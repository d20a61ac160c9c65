/** What a plugin may import: files of its own folder, and nothing else. */
import { existsSync, realpathSync } from "node:fs";
import { dirname, extname, resolve } from "node:path";
import { Data } from "effect";
import { isInsideOrSameDirectory } from "../../base/inside-directory.ts";
import { readRegularFile } from "../plugins/safe-read.ts";
import type { SourceFile } from "./isolate.ts";

export class DcpSandboxAccessDeniedError extends Data.TaggedError("DcpSandboxAccessDeniedError")<{
  readonly message: string;
}> {}

export class DcpSandboxImportResolutionError extends Data.TaggedError(
  "DcpSandboxImportResolutionError",
)<{ readonly message: string }> {}

const ENDINGS = [".mjs", ".js", "/index.mjs", "/index.js"];

export function openPluginImport(specifier: string, importer: string, root: string): SourceFile {
  if (!/^[./]/.test(specifier)) {
    throw new DcpSandboxAccessDeniedError({ message: `DCP sandbox denied import of ${specifier}` });
  }
  const target = resolve(dirname(importer), specifier);
  const candidates = extname(target) === "" ? ENDINGS.map((ending) => target + ending) : [target];
  const found = candidates.find((candidate) => existsSync(candidate));
  if (found === undefined) {
    const message = `DCP sandbox could not resolve relative import ${specifier}`;
    throw new DcpSandboxImportResolutionError({ message });
  }
  const path = resolveInsideDcpPluginRoot(found, root, `import ${specifier}`);
  return { path, text: readRegularFile(path).toString() };
}

/** Returns the real path. `what` names the file in the error message. */
export function resolveInsideDcpPluginRoot(path: string, root: string, what: string): string {
  const realPath = realpathSync(path);
  if (isInsideOrSameDirectory(realPath, realpathSync(root))) return realPath;
  const message = `DCP sandbox denied ${what} outside plugin root`;
  throw new DcpSandboxAccessDeniedError({ message });
}
