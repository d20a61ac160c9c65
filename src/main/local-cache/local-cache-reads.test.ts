import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { MAX_LOCAL_CACHE_RANGE_READ_BYTES } from "../../contract/desktop-contract/files.ts";
import type { PageChannels, Sender } from "../../platform/desktop.ts";
import { readFileRangeBounded, registerLocalCacheChannels } from "./local-cache-reads.ts";

const userData = mkdtempSync(join(tmpdir(), "kelto-cache-"));
mkdirSync(join(userData, "query-cache", "folder"), { recursive: true });
const file = join(userData, "query-cache", "a.parquet");

type Answer = (sender: Sender, payload: unknown) => Promise<unknown>;
const handlers = new Map<string, Answer>();
vi.stubEnv("HALVEX_LOCAL_CACHE_DIR", "");
const channels: PageChannels = {
  handle: (channel, answer) => {
    handlers.set(channel, answer as Answer);
    return () => {};
  },
  listen: () => () => {},
};
registerLocalCacheChannels(channels, userData);
const read = (uri: unknown) => handlers.get("desktop:read-local-cache-file")!({} as Sender, uri);
const readRange = (key: string, start: number, end: number) =>
  handlers.get("desktop:read-local-cache-file-range")!({} as Sender, {
    uri: `halvex-local-cache://${key}`,
    start,
    end,
  });

describe("reads of the local cache", () => {
  it("returns a whole cached file, or a range of it with the file's size", async () => {
    writeFileSync(file, "0123456789");
    expect(String(await read("halvex-local-cache://a.parquet"))).toBe("0123456789");
    const piece = (await readRange("a.parquet", 2, 5)) as { size: number; bytes: Uint8Array };
    expect(piece).toEqual({ size: 10, bytes: new TextEncoder().encode("234") });
    expect(piece.bytes.buffer.byteLength).toBe(3);
    expect(await readRange("a.parquet", 10, 10)).toEqual({ size: 10, bytes: new Uint8Array(0) });
  });

  it.each([
    { key: "a.parquet", range: [5, 4], reason: "ReadFailed", message: "Invalid cache file range" },
    {
      key: "a.parquet",
      range: [0, MAX_LOCAL_CACHE_RANGE_READ_BYTES + 1],
      reason: "TooLarge",
      message: "Cache file range exceeds the read limit",
    },
    {
      key: "a.parquet",
      range: [0, 11],
      reason: "ReadFailed",
      message: "Cache file range exceeds file size",
    },
    { key: "folder", range: [0, 0], reason: "NotAFile", message: "Cache file not found" },
    { key: "missing", range: [0, 0], reason: "NotAFile", message: "Cache file not found" },
    {
      key: "../x",
      range: [0, 0],
      reason: "PathTraversal",
      message: "Cache file path is not allowed",
    },
    { key: "", range: [0, 0], reason: "UnresolvedPath", message: "Invalid cache file URI" },
  ])(
    "refuses to read $range of '$key': $reason, $message",
    async ({ key, range, reason, message }) => {
      writeFileSync(file, "0123456789");
      await expect(readRange(key, range[0]!, range[1]!)).rejects.toMatchObject({ reason, message });
    },
  );

  it.runIf(process.platform === "linux")(
    "fails when a file has fewer bytes than its size says",
    async () => {
      // The system reports a size of 4,096 bytes for this file, which has only a few.
      const shrunken = "/sys/devices/system/cpu/online";
      await expect(readFileRangeBounded(shrunken, 0, 4096)).rejects.toMatchObject({
        reason: "ReadFailed",
        message: "Cache file changed during the read",
      });
    },
  );

  it("follows no symlink in the cache, and does not wait for a named pipe", async () => {
    const cache = join(userData, "query-cache");
    writeFileSync(join(userData, "private"), "private");
    symlinkSync("../private", join(cache, "link"));
    symlinkSync("..", join(cache, "way"));
    execFileSync("mkfifo", [join(cache, "pipe")]);
    for (const key of ["link", "way/private"]) {
      await expect(read(`halvex-local-cache://${key}`)).rejects.toThrow(
        "a link has taken its place",
      );
      await expect(readRange(key, 0, 1)).rejects.toMatchObject({ reason: "ReadFailed" });
    }
    await expect(readRange("pipe", 0, 0)).rejects.toMatchObject({ reason: "NotAFile" });
  });

  it("refuses a payload without a valid file or range", async () => {
    await expect(read(7)).rejects.toThrow("Local cache URI must be a string");
    await expect(readRange("a.parquet", -1, 0.5)).rejects.toThrow(/"start"[^]*"end"/);
  });
});
