import { describe, expect, it } from "vitest";
import { resolveNextPageUrl } from "./paging.ts";

const current = "https://api.shop.test/a/items?page=1#top";

describe("resolveNextPageUrl", () => {
  it.each([
    ["/b/x", "https://api.shop.test/b/x"],
    ["//other.test/x", "https://api.shop.test//other.test/x"],
    ["next?c=2", "https://api.shop.test/a/next?c=2"],
    ["?c=2", "https://api.shop.test/a/?c=2"],
    ["https://api.shop.test?c=2", "https://api.shop.test?c=2"],
  ])("resolves the link %s to %s", (next, url) => {
    expect(resolveNextPageUrl(next, current)).toBe(url);
  });

  it.each([
    ["https://other.test/x", "Pagination next URL changed origin"],
    ["https://api.shop.test@other.test/x", "Pagination next URL changed origin"],
    ["https://API.shop.test/x", "Pagination next URL changed origin"],
    ["http://api.shop.test/x", "Pagination next URL must be HTTPS or relative"],
    ["HTTPS://other.test/x", "Pagination next URL must be HTTPS or relative"],
  ])("refuses the link %s", (next, message) => {
    expect(() => resolveNextPageUrl(next, current)).toThrow(message);
  });
});
