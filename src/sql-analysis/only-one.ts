/** The item of a list that has exactly one. Where a name could mean two things, nothing is guessed. */
export function onlyOne<Item>(items: readonly Item[]): Item | undefined {
  return items.length === 1 ? items[0] : undefined;
}
