/**
 * For benchmarks. For an even number of values, returns the greater one of the two in the middle.
 */
export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? NaN;
}
