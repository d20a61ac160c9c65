/**
 * Script text that calls a function with plain values and other functions. What travels this way may
 * use only its arguments and the globals of the place where it runs.
 */
export function callText<V extends readonly unknown[]>(
  fn: (...values: V) => void,
  ...values: V
): string {
  const texts = values.map((value) =>
    typeof value === "function" ? String(value) : JSON.stringify(value),
  );
  return `(${String(fn)})(${texts.join(", ")})`;
}
