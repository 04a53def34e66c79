// What can be said of the blocks only when all of them are there.

import type { TranscriptBlock } from '../session/types.ts'
import { isRepeatedRenderFailure } from './render-kinds.ts'
import { type RenderCoalesceItem, selectRenderRepresentatives } from './render-results.ts'
import { changeSegments } from './segments.ts'

/** A turn shows only its newest plan, below the words with which the agent began. */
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

/** A turn shows one card for each deck and document. */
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

/** Of failures of the same kind in a row, only the first shows. */
export const markRepeatedRenderFailures = (blocks: readonly TranscriptBlock[]): readonly TranscriptBlock[] =>
  blocks.map((block, index) => {
    const previous = blocks[index - 1]
    return block.type === 'render-result' &&
      previous?.type === 'render-result' &&
      isRepeatedRenderFailure(previous, block)
      ? { ...block, repeatFailure: true }
      : block
  })
