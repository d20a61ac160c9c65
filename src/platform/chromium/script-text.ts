/**
 * Returns script text that calls a function with plain values and other functions. All of them are
 * sent as source text, so they may use only their arguments and the globals of the page.
 */
export function scriptText<V extends readonly unknown[]>(
  fn: (...values: V) => void,
  ...values: V
): string {
  const texts = values.map((value) =>
    typeof value === "function" ? String(value) : JSON.stringify(value),
  );
  return `(${String(fn)})(${texts.join(", ")})`;
}
