/**
 * Measures how long a large CSV file blocks the main process while it is copied and profiled, and
 * how much memory that takes.
 */
import { closeSync, mkdtempSync, openSync, rmSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { profileCsvFile } from "./csv-profile.ts";
import { copyPickedFileToUserData } from "./picked-files.ts";

const FILE_BYTES = 240_000_000;
const AIM_BLOCKED_MS = 200;
const AIM_GROWTH_MB = 250;

const folder = mkdtempSync(join(tmpdir(), "kelto-bench-"));
try {
  const sourcePath = join(folder, "orders.csv");
  writeOrders(sourcePath);
  let longestMs = 0;
  let lastTick = performance.now();
  let highestBytes = 0;
  const before = process.memoryUsage.rss();
  const watch = setInterval(() => {
    longestMs = Math.max(longestMs, performance.now() - lastTick);
    lastTick = performance.now();
    highestBytes = Math.max(highestBytes, process.memoryUsage.rss());
  }, 1);
  const startedAt = performance.now();
  const target = { folder: join(folder, "copies"), fallbackExtension: ".csv" };
  const { storedPath } = await copyPickedFileToUserData({ sourcePath }, target);
  const { rowCount } = await profileCsvFile(storedPath);
  clearInterval(watch);

  const growthMb = (highestBytes - before) / 1_000_000;
  console.log(`${rowCount} rows in ${(performance.now() - startedAt).toFixed(0)} ms`);
  console.log(`longest block: ${longestMs.toFixed(0)} ms (aim: below ${AIM_BLOCKED_MS} ms)`);
  console.log(`memory: +${growthMb.toFixed(0)} MB (aim: below ${AIM_GROWTH_MB} MB)`);
} finally {
  rmSync(folder, { recursive: true });
}

function writeOrders(path: string): void {
  // Writes the same piece many times. Otherwise garbage from writing would distort the memory that
  // is measured.
  const rows = Array.from(
    { length: 20_000 },
    (_, id) => `${id},Müller ${id % 997},${id % 500}.25,2026-01-05T10:00:00Z,"delivered"\n`,
  );
  const piece = Buffer.from(rows.join(""));
  const file = openSync(path, "w");
  writeSync(file, "id,customer,amount,ordered at,note\n");
  for (let written = 0; written < FILE_BYTES;) written += writeSync(file, piece);
  closeSync(file);
}
