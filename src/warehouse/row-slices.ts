/**
 * Handles many rows in slices, so that they neither fill the memory nor block the event loop: the
 * process must answer a cancel within seconds.
 */
import { setImmediate } from "node:timers/promises";

export const SLICE_ROWS = 5_000;

/** For results with more columns than this, fewer rows are kept in memory at a time. */
const FULL_WIDTH = 100;

/** Returns `rows`, or fewer if there are many columns. */
export const rowsOfWidth = (rows: number, columnCount: number): number =>
  Math.min(rows, Math.ceil((rows * FULL_WIDTH) / columnCount));

/** Yields the rows in slices, and lets the event loop run between them. */
export async function* rowSlices<Row>(rows: readonly Row[]): AsyncGenerator<readonly Row[]> {
  for (let from = 0; from < rows.length; from += SLICE_ROWS) {
    if (from > 0) await setImmediate();
    yield rows.slice(from, from + SLICE_ROWS);
  }
}

export async function mapRows<Row, Mapped>(
  rows: readonly Row[],
  map: (row: Row) => Mapped,
): Promise<Mapped[]> {
  const mapped: Mapped[] = [];
  for await (const slice of rowSlices(rows)) mapped.push(...slice.map((row) => map(row)));
  return mapped;
}
