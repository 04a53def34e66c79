// Markdown that is still being written. Only its last blocks can change, so only those are rendered anew.

import { renderMarkdown, splitBlocks } from './render-markdown.ts'

export type GrowingMarkdown = Readonly<{
  /** The HTML of the text so far, one part for each block. All but the last two stay the same while the text grows. */
  grow: (source: string) => readonly string[]
  /** The HTML of the whole text. */
  finish: (source: string) => readonly string[]
}>

export const createGrowingMarkdown = (): GrowingMarkdown => {
  let parts: readonly string[] = []
  let [finishedSource, finishedCount] = ['', 0]

  const grow = (source: string): readonly string[] => {
    if (!source.startsWith(finishedSource)) [finishedSource, finishedCount] = ['', 0]
    const rest = source.slice(finishedSource.length)
    const blocks = splitBlocks(rest)
    parts = [...parts.slice(0, finishedCount), ...blocks.map(block => renderMarkdown(block))]
    // An unfinished line can become anything, also one more item of the list before it.
    const newlyFinishedCount = splitBlocks(rest.slice(0, rest.lastIndexOf('\n') + 1)).length - 1
    finishedSource += blocks.slice(0, newlyFinishedCount).join('')
    finishedCount += newlyFinishedCount
    return parts.filter(Boolean)
  }

  const finish = (source: string): readonly string[] => {
    const whole = renderMarkdown(source)
    // The parts differ from the whole only where a link's address stands in another part. Kept, they keep a selection.
    if (parts.length > 0 && grow(source).join('') === whole) return parts.filter(Boolean)
    return [whole].filter(Boolean)
  }

  return { grow, finish }
}
