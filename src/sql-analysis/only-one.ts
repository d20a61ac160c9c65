/**
 * Returns the item of a list that has exactly one, otherwise undefined. Used where a name could
 * mean several things, so that the analysis never guesses.
 */
export function onlyOne<Item>(items: readonly Item[]): Item | undefined {
  return items.length === 1 ? items[0] : undefined;
}
