// Changes to the transcript that need all of its blocks at once.

import type { TranscriptBlock } from '../session/types.ts'
import { isRepeatedRenderFailure } from './render-kinds.ts'
import { type RenderCoalesceItem, selectRenderRepresentatives } from './render-results.ts'
import { changeSegments } from './segments.ts'

/** Shows only the newest plan of each turn, below the agent's first words. */
export const hoistAndCoalesceTodos = (blocks: readonly TranscriptBlock[]): readonly TranscriptBlock[] =>
  changeSegments(
    blocks,
    ({ injected }) => !injected,
    segment => {
      const plan = segment.findLast(({ type }) => type === 'todo')
      if (!plan) return segment
      const others = segment.filter(({ type }) => type !== 'todo')
      const place = others.findIndex(({ type }) => type !== 'prose')
      return others.toSpliced(place < 0 ? others.length : place, 0, plan)
    },
  )

/** Shows one card for each deck and document of a turn. */
export const coalesceRenderResults = (
  blocks: readonly TranscriptBlock[],
  items: readonly RenderCoalesceItem[],
): readonly TranscriptBlock[] => {
  const shown = selectRenderRepresentatives(items)
  if (shown.size === 0) return blocks
  return blocks.flatMap(block => {
    const replacement = shown.get(block.key)
    return replacement === undefined ? block : (replacement ?? [])
  })
}

/** Marks repeated failures, since only the first of several in a row shows in full. */
export const markRepeatedRenderFailures = (blocks: readonly TranscriptBlock[]): readonly TranscriptBlock[] =>
  blocks.map((block, index) => {
    const previous = blocks[index - 1]
    return block.type === 'render-result' &&
      previous?.type === 'render-result' &&
      isRepeatedRenderFailure(previous, block)
      ? { ...block, repeatFailure: true }
      : block
  })
