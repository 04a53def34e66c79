// Markdown that is still being written. Only its last block can change, so only that is rendered anew.

import { renderMarkdown, startOfLastBlock } from './render-markdown.ts'

export type GrowingMarkdown = Readonly<{
  /** The HTML of the text so far, in parts. All but the last one stay as they are while the text grows. */
  grow: (source: string) => readonly string[]
  /** The HTML of the whole text. */
  finish: (source: string) => readonly string[]
}>

export const createGrowingMarkdown = (): GrowingMarkdown => {
  let finishedSource = ''
  let finishedParts: readonly string[] = []

  const grow = (source: string): readonly string[] => {
    if (!source.startsWith(finishedSource)) {
      finishedSource = ''
      finishedParts = []
    }
    const rest = source.slice(finishedSource.length)
    const lastBlockStart = startOfLastBlock(rest)
    if (lastBlockStart > 0) {
      finishedParts = [...finishedParts, renderMarkdown(rest.slice(0, lastBlockStart))]
      finishedSource += rest.slice(0, lastBlockStart)
    }
    return [...finishedParts, renderMarkdown(rest.slice(lastBlockStart))].filter(Boolean)
  }

  const finish = (source: string): readonly string[] => {
    const whole = renderMarkdown(source)
    if (finishedParts.length === 0) return [whole].filter(Boolean)
    // The parts differ from the whole only where a link's address stands in another part. Kept, they keep a selection.
    const parts = grow(source)
    return parts.join('') === whole ? parts : [whole]
  }

  return { grow, finish }
}
