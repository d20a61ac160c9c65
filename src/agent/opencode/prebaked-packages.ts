/**
 * Provides the packages that OpenCode needs for plugins. If there is a plugin, OpenCode installs
 * packages into each of its configuration folders before it answers, which takes over a minute
 * without a network. So the application ships these packages already installed (the "prebake"), and
 * links them into the folders.
 */
import { existsSync, type Stats } from "node:fs";
import {
  copyFile,
  lstat,
  mkdir,
  readdir,
  readlink,
  rm,
  symlink,
  writeFile,
} from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { Schema } from "effect";
import { limitConcurrency } from "../../base/concurrency-limit.ts";
import { isInsideOrSameDirectory } from "../../base/inside-directory.ts";
import { agentApplication } from "../application.ts";
import { firstExistingPath } from "../work-dir/shipped-files.ts";

export class OpenCodePrebakePathError extends Schema.TaggedError<OpenCodePrebakePathError>()(
  "OpenCodePrebakePathError",
  { message: Schema.String, cause: Schema.optional(Schema.Defect) },
) {}

export interface PrebakeStaging {
  readonly workDir: string;
  readonly prebakeRoot: string;
  /** The path from `workDir` to the folder that gets the packages. */
  readonly targetSegments: readonly string[];
}

const PACKAGE_FILES = ["package.json", "package-lock.json"];
const MARKER = ".prebake-complete";

export function resolvePluginPrebakeDir(): string | undefined {
  const { isPackaged, resources, mainScripts } = agentApplication();
  const roots = [resources, ...(isPackaged ? [] : [join(mainScripts, "../..")])];
  return firstExistingPath(roots.map((root) => join(root, "opencode-plugin-prebake")));
}

/** `root` holds the server's XDG folders. A failure only costs time later, so it is only logged. */
export async function stagePrebakeForServer(root: string, workDir: string): Promise<void> {
  const prebakeRoot = resolvePluginPrebakeDir();
  if (prebakeRoot === undefined) {
    console.warn(
      "[LocalAgentServer] OpenCode plugin prebake not found; OpenCode will run npm install on first session.create()",
    );
    return;
  }
  const targets = [
    { workDir, targetSegments: [".opencode"] },
    { workDir: root, targetSegments: [".xdg-config", "opencode"] },
  ];
  for (const target of targets) {
    await stageOpencodePluginPrebake({ ...target, prebakeRoot }).catch((error) =>
      console.warn(
        "[LocalAgentServer] Failed to stage OpenCode plugin prebake; OpenCode will run npm install on first session.create()",
        error,
      ),
    );
  }
}

const inTurn = limitConcurrency(1);

/** Concurrent calls run one after another, because all runtimes share one of the target folders. */
export function stageOpencodePluginPrebake(
  staging: PrebakeStaging,
): Promise<"staged" | "already-staged"> {
  return inTurn(() => stage(staging));
}

/**
 * Counts the installed packages. The caller compares the counts before and after the first session,
 * to find out whether OpenCode has installed any.
 */
export async function inspectPluginDependencies(
  workDir: string,
): Promise<{ present: boolean; packageCount: number }> {
  const packages = firstExistingPath(
    [".opencode", ".config/opencode"].map((folder) => join(workDir, folder, "node_modules")),
  );
  if (packages === undefined) return { present: false, packageCount: 0 };
  return { present: true, packageCount: (await readdir(packages).catch(() => [])).length };
}

async function stage({ workDir, prebakeRoot, targetSegments }: PrebakeStaging) {
  const root = resolve(workDir);
  const target = resolveInsideRoot(root, ...targetSegments);
  const [link, packages] = [join(target, "node_modules"), resolve(prebakeRoot, "node_modules")];
  const marker = join(target, MARKER);
  await checkSource(prebakeRoot);
  await refuseLinks([
    ...wayDown(root, target),
    ...PACKAGE_FILES.map((name) => join(target, name)),
    marker,
  ]);

  const isComplete = (await statusOf(marker, "completion marker")) !== undefined;
  const present = await statusOf(link, "node_modules");
  if (present?.isSymbolicLink()) {
    const leadsTo = resolve(target, await readlink(link));
    if (leadsTo === packages && isComplete) return "already-staged";
    // A broken symlink is replaced. It means that the application was moved, or mounted elsewhere.
    if (leadsTo !== packages && existsSync(leadsTo)) {
      throw refusal(
        `Refusing unexpected OpenCode prebake node_modules symlink: ${link} -> ${leadsTo}`,
      );
    }
  } else if (isComplete) {
    throw refusal(
      present
        ? `Completed OpenCode prebake node_modules is not a symlink: ${link}`
        : `Completed OpenCode prebake is missing node_modules: ${link}`,
    );
  }

  await rm(marker, { force: true });
  await rm(link, { recursive: true, force: true }).catch(() => {});
  await mkdir(target, { recursive: true });
  await refuseLinks(wayDown(root, target));
  await symlink(packages, link, "dir");
  for (const name of PACKAGE_FILES) {
    // Deletes an earlier copy first, because it can be read-only, like its source.
    await rm(join(target, name), { force: true });
    await copyFile(join(prebakeRoot, name), join(target, name));
  }
  await writeFile(marker, "");
  return "staged";
}

function resolveInsideRoot(root: string, ...segments: readonly string[]): string {
  const path = resolve(root, ...segments);
  if (isInsideOrSameDirectory(path, root)) return path;
  throw refusal(`Resolved path escapes root: ${path}`);
}

const wayDown = (root: string, path: string): string[] =>
  path === root ? [root] : [...wayDown(root, dirname(path)), path];

async function checkSource(prebakeRoot: string): Promise<void> {
  const [packages, ...files] = await Promise.all(
    ["node_modules", ...PACKAGE_FILES].map((name) => lstat(join(prebakeRoot, name))),
  ).catch((cause) => {
    throw refusal("OpenCode prebake source is incomplete", cause);
  });
  if (!packages?.isDirectory() || !files.every((file) => file.isFile())) {
    throw refusal("OpenCode prebake source has an invalid layout");
  }
}

/** The agent can write to these paths. With a symlink it could make us write anywhere. */
async function refuseLinks(paths: readonly string[]): Promise<void> {
  for (const path of paths) {
    if ((await statusOf(path, "destination"))?.isSymbolicLink()) {
      throw refusal(`Refusing to stage OpenCode prebake through symlink: ${path}`);
    }
  }
}

function statusOf(path: string, role: string): Promise<Stats | undefined> {
  return lstat(path).catch((cause: NodeJS.ErrnoException) => {
    if (cause.code === "ENOENT") return undefined;
    throw refusal(`Failed to inspect OpenCode prebake ${role}: ${path}`, cause);
  });
}

const refusal = (message: string, cause?: unknown) =>
  new OpenCodePrebakePathError({ message, cause });
