export type Chip = Readonly<{ id: number; entry: string }>

/** Gives entries ids that follow them from list to list, so that a moved chip keeps its element. Texts may repeat. */
export const createChipNumbering = () => {
  let chips: readonly Chip[] = []
  let nextId = 0
  return (entries: readonly string[]): readonly Chip[] => {
    const unused = Map.groupBy(chips, ({ entry }) => entry)
    chips = entries.map(entry => unused.get(entry)?.shift() ?? { id: nextId++, entry })
    return chips
  }
}
