import { describe, expect, it } from "vitest";
import { localCacheFolder, resolveLocalCacheUri } from "./local-cache.ts";

describe("resolveLocalCacheUri", () => {
  it.each([
    ["halvex-local-cache://a%2Fb.parquet", "/cache/a/b.parquet"],
    ["halvex-local-cache://a/b.parquet", "/cache/a/b.parquet"],
    ["halvex-local-cache://a/../x", "/cache/x"],
    ["halvex-local-cache://a/..", "/cache"],
  ])("the cache URI %s leads to the file %s", (uri, path) => {
    expect(resolveLocalCacheUri("/cache", uri)).toBe(path);
  });

  it.each([
    ["https://a/b", "Expected local cache URI"],
    ["halvex-local-cache://", "Invalid local cache URI"],
    ["halvex-local-cache://%E0%A4%A", "Invalid local cache URI"],
    ["halvex-local-cache://%2Fetc%2Fpasswd", "Local cache key must be relative"],
    ["halvex-local-cache://../x", "Local cache key escapes cache root"],
    ["halvex-local-cache://a%2F..%2F..%2Fx", "Local cache key escapes cache root"],
    ["halvex-local-cache://..x", "Local cache key escapes cache root"],
  ])("the cache URI %s is refused: %s", (uri, message) => {
    expect(() => resolveLocalCacheUri("/cache", uri)).toThrow(message);
  });
});

it("the cache is in the folder that the environment variable names, or else in the user's data", () => {
  expect(localCacheFolder({ HALVEX_LOCAL_CACHE_DIR: " /elsewhere " }, "/data")).toBe("/elsewhere");
  expect(localCacheFolder({ HALVEX_LOCAL_CACHE_DIR: " " }, "/data")).toBe("/data/query-cache");
});
