import { listOf } from '#shared/outside-values.ts'

/** Sorts siblings: what the user has put in order comes first, and everything else keeps its order behind it. */
export const applySavedOrder = <Item>(
  siblings: readonly Item[],
  savedKeys: readonly string[] | null | undefined,
  keyOf: (sibling: Item) => string,
): readonly Item[] => {
  // Looked up by a name such as "constructor", a record without a saved order still returns something.
  const keys = listOf(savedKeys)
  if (keys.length === 0) return siblings
  const positions = new Map([...new Set(keys)].map((key, position) => [key, position]))
  const positionOf = (sibling: Item) => positions.get(keyOf(sibling)) ?? positions.size
  return siblings.toSorted((one, other) => positionOf(one) - positionOf(other))
}

export type DropEdge = 'before' | 'after'

export type OrderMove = Readonly<{ ids: readonly string[]; fromIndex: number; toIndex: number }>

/** Returns the order after a drop beside another sibling, or null when nothing moves. */
export const moveInOrder = (
  ids: readonly string[],
  movedId: string,
  targetId: string,
  edge: DropEdge,
): OrderMove | null => {
  const fromIndex = ids.indexOf(movedId)
  const others = ids.filter(id => id !== movedId)
  const target = others.indexOf(targetId)
  if (fromIndex < 0 || target < 0) return null
  const toIndex = edge === 'before' ? target : target + 1
  return toIndex === fromIndex ? null : { ids: others.toSpliced(toIndex, 0, movedId), fromIndex, toIndex }
}
