/** What the user has put in order comes first, and everything else keeps its order behind it. */
export const applySavedOrder = <Item>(
  siblings: readonly Item[],
  savedKeys: readonly string[] | null | undefined,
  keyOf: (sibling: Item) => string,
): readonly Item[] => {
  if (!savedKeys?.length) return siblings
  const positions = new Map([...new Set(savedKeys)].map((key, position) => [key, position]))
  const positionOf = (sibling: Item) => positions.get(keyOf(sibling)) ?? positions.size
  return siblings.toSorted((one, other) => positionOf(one) - positionOf(other))
}
