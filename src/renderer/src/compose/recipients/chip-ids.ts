export type Chip = Readonly<{ id: number; entry: string }>

/**
 * Creates a function that gives entries ids. These follow the addresses from list to list, so that a chip keeps its
 * element when it moves and when it gets its name. Addresses may repeat.
 */
export const createChipNumbering = (addressOf: (entry: string) => string) => {
  let chips: readonly Chip[] = []
  let nextId = 0
  return (entries: readonly string[]): readonly Chip[] => {
    const unused = Map.groupBy(chips, ({ entry }) => addressOf(entry))
    chips = entries.map(entry => ({ id: unused.get(addressOf(entry))?.shift()?.id ?? nextId++, entry }))
    return chips
  }
}
