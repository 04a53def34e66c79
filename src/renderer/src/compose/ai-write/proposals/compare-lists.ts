import { diffArrays } from 'diff'

/** One difference between two lists, and the items behind it that are the same, as they were on either side. */
export type Stretch<Item> = Readonly<{
  removed: readonly Item[]
  added: readonly Item[]
  kept: readonly Readonly<{ old: Item; current: Item }>[]
}>

type Rule<Item> = Readonly<{
  isSame: (old: Item, current: Item) => boolean
  /**
   * Equal items share at least one key. Items without a common key are not compared, because the time for that grows
   * with the square of their number.
   */
  keysOf?: (item: Item) => readonly string[]
  timeoutMs: number
}>

/** Finds the differences in order, with as few changes as possible. Null when that takes too long. */
export const compareLists = <Item>(
  before: readonly Item[],
  after: readonly Item[],
  { isSame, keysOf, timeoutMs }: Rule<Item>,
): readonly Stretch<Item>[] | null => {
  const [oldEntries, newEntries] = listCandidates(before, after, keysOf)
  const runs = diffArrays(oldEntries, newEntries, {
    timeout: timeoutMs,
    comparator: (old, current) => isSame(old.item, current.item),
  })
  if (!runs) return null

  const stretches: Stretch<Item>[] = []
  let kept: { old: Item; current: Item }[] = []
  let [passedCount, oldEnd, newEnd] = [0, 0, 0]
  const beginStretch = (oldAt: number, newAt: number): void => {
    kept = []
    stretches.push({ removed: before.slice(oldEnd, oldAt), added: after.slice(newEnd, newAt), kept })
  }
  for (const { removed, added, value } of runs) {
    if (added) continue
    const passed = oldEntries.slice(passedCount, passedCount + value.length)
    passedCount += value.length
    if (removed) continue
    for (const [index, old] of passed.entries()) {
      const current = value[index] ?? old
      if (stretches.length === 0 || old.at > oldEnd || current.at > newEnd) beginStretch(old.at, current.at)
      kept.push({ old: old.item, current: current.item })
      oldEnd = old.at + 1
      newEnd = current.at + 1
    }
  }
  beginStretch(before.length, after.length)
  return stretches
}

type Entry<Item> = Readonly<{ item: Item; at: number; keys: readonly string[] }>

const listCandidates = <Item>(
  before: readonly Item[],
  after: readonly Item[],
  keysOf: (item: Item) => readonly string[] = () => [''],
): readonly [Entry<Item>[], Entry<Item>[]] => {
  const toEntry = (item: Item, at: number): Entry<Item> => ({ item, at, keys: keysOf(item) })
  const old = before.map(toEntry)
  const current = after.map(toEntry)
  const createMatchFilter = (others: readonly Entry<Item>[]) => {
    const known = new Set(others.flatMap(({ keys }) => keys))
    return ({ keys }: Entry<Item>) => keys.some(key => known.has(key))
  }
  return [old.filter(createMatchFilter(current)), current.filter(createMatchFilter(old))]
}
