/**
 * Copies installed packages and their dependencies, without the files that are not needed to run
 * them on this system.
 */
import { cpSync, existsSync, readFileSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";

interface Manifest {
  readonly dependencies?: object;
  readonly optionalDependencies?: object;
  readonly peerDependencies?: object;
  readonly peerDependenciesMeta?: Readonly<Record<string, { readonly optional?: boolean }>>;
}

/**
 * Files that only compilers, debuggers and the packages' own developers read, and a second copy of
 * esbuild's executable.
 */
const NEVER_LOADED = /\.([cm]?ts|map|tsbuildinfo|tgz)$|\/(test|tests|__tests__)$|\/esbuild\/bin$/;
/** Pi loads this package from its TypeScript source. */
const LOADED_AS_SOURCE = "node_modules/pi-claude-bridge/src/";
/** Words in the names of native files that say for which system a file is. */
const SYSTEMS = ["linux", "darwin", "win32", "freebsd", "android", "musl"];
const PROCESSORS = ["x64", "arm64", "ia32"];
const OTHER_SYSTEMS = new Set(
  [...SYSTEMS, ...PROCESSORS].filter((word) => word !== process.platform && word !== process.arch),
);

/** Each package keeps its path relative to the checkout, so that it finds the same dependencies. */
export function copyInstalledPackages(names: readonly string[], folder: string): void {
  for (const source of withDependencies(names)) {
    const isShipped = (path: string) => {
      const inPackage = relative(source, path);
      const isLoaded = !NEVER_LOADED.test(path) || path.includes(LOADED_AS_SOURCE);
      return inPackage !== "node_modules" && isLoaded && !isForOtherSystem(path);
    };
    cpSync(source, join(folder, source), { recursive: true, dereference: true, filter: isShipped });
  }
}

function withDependencies(names: readonly string[]): Set<string> {
  const folders = new Set(names.map((name) => join("node_modules", name)));
  for (const folder of folders) {
    const manifest = JSON.parse(readFileSync(join(folder, "package.json"), "utf8")) as Manifest;
    const peers = Object.keys(manifest.peerDependencies ?? {}).filter(
      (name) => !manifest.peerDependenciesMeta?.[name]?.optional,
    );
    const own = Object.keys({ ...manifest.dependencies, ...manifest.optionalDependencies });
    for (const name of [...own, ...peers]) {
      const found = name.startsWith("@types/") ? undefined : findPackage(name, folder);
      if (found !== undefined) folders.add(found);
    }
  }
  return folders;
}

/** Finds a dependency in the same way as Node.js. Optional dependencies can be missing. */
function findPackage(name: string, from: string): string | undefined {
  const folder = join(from, "node_modules", name);
  if (existsSync(folder)) return folder;
  return from === "." ? undefined : findPackage(name, dirname(from));
}

/**
 * Checks only folders and native files. Scripts named after other systems are needed, because a
 * package can load them all and choose later.
 */
function isForOtherSystem(path: string): boolean {
  const name = basename(path);
  const isFolderOrAddon = !name.includes(".") || name.endsWith(".node");
  const words = name.split(/[-.]/);
  return (
    name.endsWith(".exe") || (isFolderOrAddon && words.some((word) => OTHER_SYSTEMS.has(word)))
  );
}
