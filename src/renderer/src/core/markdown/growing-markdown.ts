// Renders Markdown that is still being written. Only its last blocks can change, so only those are rendered again.

import { type FinishedRows, insertRows, renderRows } from './finished-rows.ts'
import { renderAnswer } from './render-answer.ts'
import { splitBlocks } from './render-markdown.ts'

export type GrowingMarkdown = Readonly<{
  /** The HTML of the text so far, one part for each block. All but the last two stay the same while the text grows. */
  grow: (source: string) => readonly string[]
  /** The HTML of the whole text. */
  finish: (source: string) => readonly string[]
}>

export const createGrowingMarkdown = (): GrowingMarkdown => {
  let parts: readonly string[] = []
  let [finishedSource, finishedCount] = ['', 0]
  /** The finished rows of the table with which the text ends. Their lines count as finished source too. */
  let rows: FinishedRows | null = null

  const finishUpTo = (blocks: readonly string[]): void => {
    finishedSource += blocks.join('').slice(rows?.head.length)
    finishedCount += blocks.length
    rows = null
  }

  const finishRows = (block: string): void => {
    const taken = renderRows(block, rows)
    if (!taken) return
    finishedSource += block.slice(rows ? rows.head.length : 0)
    rows = taken
  }

  const grow = (source: string): readonly string[] => {
    if (!source.startsWith(finishedSource)) [finishedSource, finishedCount, rows] = ['', 0, null]
    const rest = (rows?.head ?? '') + source.slice(finishedSource.length)
    const blocks = splitBlocks(rest)
    const [first = '', ...others] = blocks.map(block => renderAnswer(block))
    parts = [...parts.slice(0, finishedCount), rows ? insertRows(first, rows) : first, ...others]
    // An unfinished line can become anything, also one more item of the list before it.
    const wholeLines = splitBlocks(rest.slice(0, rest.lastIndexOf('\n') + 1))
    if (wholeLines.length > 1) finishUpTo(wholeLines.slice(0, -1))
    finishRows(wholeLines.at(-1) ?? '')
    return parts.filter(Boolean)
  }

  const finish = (source: string): readonly string[] => {
    const grown = grow(source)
    // The parts differ from the whole only where the address of a link stands in another part. Parts that stay keep the
    // user's selection.
    if (!source.includes(']:') || grown.join('') === renderAnswer(source)) return grown
    return [renderAnswer(source)]
  }

  return { grow, finish }
}
