/**
 * Creates the `kelto` command on an agent's PATH: a script that loads the newest variables and runs
 * the product's tool.
 */
import { chmod, mkdir, open, writeFile } from "node:fs/promises";
import { delimiter, extname, join } from "node:path";
import { agentApplication } from "../application.ts";
import { firstExistingPath, foldersUpFrom } from "./shipped-files.ts";

export const keltoFolderOf = (workDir: string) => join(workDir, ".local-bin");

const FALLBACK = ["echo 'kelto CLI unavailable in this desktop build' >&2", "exit 1"];

/** Returns the wrapper's folder. If the tool is missing, the wrapper prints an error and fails. */
export async function createKeltoCliWrapper(
  workDir: string,
  envFilePath: string,
  findCli: () => string | undefined = resolveKeltoCliEntry,
): Promise<string> {
  const folder = keltoFolderOf(workDir);
  const wrapper = join(folder, "kelto");
  const command = await cliCommand(findCli());
  const envFile = doubleQuoted(envFilePath);
  const lines = command
    ? [
        `[ -f ${envFile} ] && set -a && . ${envFile} && set +a`,
        `exec ${command.map(doubleQuoted).join(" ")} "$@"`,
      ]
    : FALLBACK;
  await mkdir(folder, { recursive: true });
  await writeFile(wrapper, ["#!/bin/sh", ...lines, ""].join("\n"));
  await chmod(wrapper, 0o755);
  if (command) console.log("[LocalAgentServer] Created kelto CLI wrapper at", wrapper);
  return folder;
}

function resolveKeltoCliEntry(): string | undefined {
  const { isPackaged, resources, mainScripts } = agentApplication();
  const inCheckout = foldersUpFrom(mainScripts).map((folder) =>
    join(folder, "packages/kelto-cli/dist/index.mjs"),
  );
  return firstExistingPath([join(resources, "bin", "kelto"), ...(isPackaged ? [] : inCheckout)]);
}

async function cliCommand(cli: string | undefined): Promise<string[] | undefined> {
  if (cli === undefined) {
    console.warn("[LocalAgentServer] Kelto CLI not found, agent will not have CLI access");
    return undefined;
  }
  if (!(await isScriptEntry(cli))) {
    console.log(`[LocalAgentServer] Using standalone Kelto binary: ${cli}`);
    return [cli];
  }
  const node = findNode();
  if (node === undefined) {
    console.warn(
      "[LocalAgentServer] Node binary not found for JS CLI entrypoint, agent will not have CLI access",
    );
    return undefined;
  }
  console.log(`[LocalAgentServer] Using Node binary: ${node}, Kelto script: ${cli}`);
  return [node, cli];
}

async function isScriptEntry(path: string): Promise<boolean> {
  if ([".js", ".mjs", ".cjs"].includes(extname(path))) return true;
  try {
    await using file = await open(path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(128));
    const start = buffer.toString("utf8", 0, bytesRead);
    return start.startsWith("#!") && start.includes("node");
  } catch {
    return false;
  }
}

function findNode(): string | undefined {
  const onPath = (process.env["PATH"] ?? "")
    .split(delimiter)
    .filter((folder) => folder.startsWith("/"));
  const folders = [
    join(agentApplication().resources, "bin"),
    "/opt/homebrew/bin",
    "/usr/local/bin",
    "/usr/bin",
    ...onPath,
  ];
  return firstExistingPath(folders.map((folder) => join(folder, "node")));
}

const doubleQuoted = (path: string) => `"${path.replaceAll(/[\\$`"]/g, "\\$&")}"`;
