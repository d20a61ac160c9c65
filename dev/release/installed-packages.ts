/** Copies installed packages with all that they need to run on this system, and without the rest. */
import { cpSync, existsSync, readFileSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";

interface Manifest {
  readonly dependencies?: object;
  readonly optionalDependencies?: object;
  readonly peerDependencies?: object;
  readonly peerDependenciesMeta?: Readonly<Record<string, { readonly optional?: boolean }>>;
}

/** What only compilers, debuggers and the packages' own developers read, and a second copy of a program. */
const NEVER_LOADED = /\.([cm]?ts|map|tsbuildinfo|tgz)$|\/(test|tests|__tests__)$|\/esbuild\/bin$/;
/** Pi loads this one as it was written. */
const LOADED_AS_SOURCE = "node_modules/pi-claude-bridge/src/";
/** How the names of native parts tell their system. */
const SYSTEMS = ["linux", "darwin", "win32", "freebsd", "android", "musl"];
const PROCESSORS = ["x64", "arm64", "ia32"];
const OTHER_SYSTEMS = new Set(
  [...SYSTEMS, ...PROCESSORS].filter((word) => word !== process.platform && word !== process.arch),
);

/** Each package gets the place below the folder that it has below the checkout, so it finds the same others. */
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

/** As Node.js looks for it. An optional one may be absent. */
function findPackage(name: string, from: string): string | undefined {
  const folder = join(from, "node_modules", name);
  if (existsSync(folder)) return folder;
  return from === "." ? undefined : findPackage(name, dirname(from));
}

/** Scripts with such names stay: a package may load them all and choose later. */
function isForOtherSystem(path: string): boolean {
  const name = basename(path);
  const isFolderOrAddon = !name.includes(".") || name.endsWith(".node");
  const words = name.split(/[-.]/);
  return (
    name.endsWith(".exe") || (isFolderOrAddon && words.some((word) => OTHER_SYSTEMS.has(word)))
  );
}
