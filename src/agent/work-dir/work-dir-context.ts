/**
 * A handle on the folder in which an agent works. The desktop itself uses only `absoluteDir`,
 * `resolve` and `toString`. The rest is for other programs that start an agent.
 */
import { mkdirSync } from "node:fs";
import { access, mkdir, readdir, rm, stat } from "node:fs/promises";
import { relative, resolve } from "node:path";
import { realPath } from "../../base/real-path.ts";
import { safeTempFilePath, stableWorkFilePath } from "../../base/safe-names.ts";

export type WorkFileInfo =
  | {
      readonly exists: true;
      readonly size: number;
      readonly isFile: boolean;
      readonly isDirectory: boolean;
    }
  | { readonly exists: false };

export class WorkDirContext {
  readonly displayDir: string;
  readonly absoluteDir: string;

  constructor(displayPath: string, absolutePath = realPath(displayPath) ?? displayPath) {
    this.displayDir = resolve(displayPath);
    this.absoluteDir = resolve(absolutePath);
  }

  get absolutePath(): string {
    return this.absoluteDir;
  }

  get displayPath(): string {
    return this.displayDir;
  }

  tempFile(prefix: string, extension: string): string {
    return safeTempFilePath(this.absoluteDir, prefix, extension);
  }

  stableFile(name: string, extension: string): string {
    return stableWorkFilePath(this.absoluteDir, name, extension);
  }

  resolve(...parts: readonly string[]): string {
    return resolve(this.absoluteDir, ...parts);
  }

  execContext(): { cwd: string } {
    return { cwd: this.absoluteDir };
  }

  relativeFilename(path: string): string {
    return relative(this.absoluteDir, path);
  }

  exists(): Promise<boolean> {
    return access(this.absoluteDir).then(
      () => true,
      () => false,
    );
  }

  async ensureExists(): Promise<void> {
    await mkdir(this.absoluteDir, { recursive: true });
  }

  ensureExistsSync(): void {
    mkdirSync(this.absoluteDir, { recursive: true });
  }

  /** Returns no files if the folder cannot be read. */
  listFiles(): Promise<string[]> {
    return readdir(this.absoluteDir).catch(() => []);
  }

  getFileInfo(name: string): Promise<WorkFileInfo> {
    return stat(this.resolve(name)).then(
      (entry) => ({
        exists: true,
        size: entry.size,
        isFile: entry.isFile(),
        isDirectory: entry.isDirectory(),
      }),
      () => ({ exists: false }),
    );
  }

  /** Deletes the files that begin with the prefix, or else the temporary ones. Never fails. */
  async cleanup(prefix?: string): Promise<void> {
    const isMeant = (name: string) =>
      prefix ? name.startsWith(prefix) : name.startsWith("temp-") || name.includes("-temp-");
    const names = (await this.listFiles()).filter(isMeant);
    await Promise.allSettled(names.map((name) => rm(this.resolve(name))));
  }

  async debugInfo() {
    const files = await this.listFiles();
    const infos = await Promise.all(files.map((name) => this.getFileInfo(name)));
    const totalSize = infos.reduce((sum, info) => sum + (info.exists ? info.size : 0), 0);
    return {
      absoluteDir: this.absoluteDir,
      exists: await this.exists(),
      fileCount: files.length,
      files,
      totalSize,
    };
  }

  toString(): string {
    return this.absoluteDir;
  }

  toJSON() {
    return { absoluteDir: this.absoluteDir, type: "WorkDirContext" };
  }
}

/** The file in which the `kelto` tool stores an agent's nodes. */
export function dagCachePath(workDir: string | WorkDirContext, agentId: string): string {
  return stableWorkFilePath(workDir.toString(), `dag-${agentId}`, ".json");
}
