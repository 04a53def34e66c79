import type { TranscriptBlock } from '../session/types.ts'

/** Returns the new blocks, but reuses the drawn object of each block that has not changed. */
export const stabilizeBlocks = (
  drawn: readonly TranscriptBlock[],
  blocks: readonly TranscriptBlock[],
): readonly TranscriptBlock[] => {
  const drawnByKey = new Map(drawn.map(block => [block.key, block]))
  const stable = blocks.map(block => {
    const known = drawnByKey.get(block.key)
    return known && isSameBlock(known, block) ? known : block
  })
  const isUnchanged = stable.length === drawn.length && stable.every((block, index) => block === drawn[index])
  return isUnchanged ? drawn : stable
}

const isSameBlock = (known: TranscriptBlock, block: TranscriptBlock): boolean => {
  if (known === block) return true
  const fields = Object.entries(block)
  const knownFields: Readonly<Record<string, unknown>> = known
  return (
    fields.length === Object.keys(known).length &&
    fields.every(([name, value]) => isSameValue(knownFields[name], value))
  )
}

/** Lists are rebuilt for each word, but their items are not. */
const isSameValue = (known: unknown, value: unknown): boolean =>
  known === value ||
  (Array.isArray(known) &&
    Array.isArray(value) &&
    known.length === value.length &&
    known.every((item, index) => item === value[index]))
