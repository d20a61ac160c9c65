import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { Readable } from "node:stream";
import { expect, it } from "vitest";
import { temporaryFolder } from "./testing/temporary-folder.ts";
import { writeStreamToFile } from "./write-stream-to-file.ts";

it("writes all bytes in order, whatever the sizes of the stream's pieces", async () => {
  const pieces = [2 ** 21, 0, 1, 2 ** 21 - 2, 5_000_000, 7].map((size) => randomBytes(size));
  const path = join(temporaryFolder(), "file");
  await writeStreamToFile(Readable.from(pieces), path, new AbortController().signal);
  expect(readFileSync(path).equals(Buffer.concat(pieces))).toBe(true);
});
