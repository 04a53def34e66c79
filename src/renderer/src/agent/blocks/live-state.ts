// What the transcript of a running turn needs besides its blocks: the cards that can be answered, and the sign of progress.

import type { TranscriptBlock } from '../session/types.ts'

/**
 * The calls whose cards the user can answer now. The user's next message closes earlier questions, unless the agent has
 * returned to them.
 */
export const liveInteractiveCallIds = (
  blocks: readonly TranscriptBlock[],
  canInteract: boolean,
  isTurnReturned = false,
): ReadonlySet<string> => {
  const lastAsked = blocks.findLastIndex(block => openCallIdsOf(block).length > 0)
  const turns = isTurnReturned ? blocks.slice(0, lastAsked + 1) : blocks
  const turnStart = turns.findLastIndex(block => block.type === 'user' && !block.injected)
  if (!canInteract || turnStart < 0) return new Set()
  return new Set(turns.slice(turnStart).flatMap(openCallIdsOf))
}

const openCallIdsOf = (block: TranscriptBlock): readonly string[] =>
  block.type === 'interactive' && !block.resultMessage ? [block.toolCall.id] : []

export type ProgressIndicator = 'none' | 'queued' | 'boot' | 'thinking' | 'dots'

export const resolveProgressIndicator = (
  conversation: Readonly<{
    busy: boolean
    queued: boolean
    bootMidFlight: boolean
    /** Whether the agent's answer has begun but is still empty. */
    assistantPlaceholder: boolean
    awaitingUserInput: boolean
  }>,
): ProgressIndicator => {
  if (!conversation.busy) return 'none'
  if (conversation.queued) return 'queued'
  if (conversation.bootMidFlight) return 'boot'
  if (conversation.assistantPlaceholder) return 'thinking'
  return conversation.awaitingUserInput ? 'none' : 'dots'
}
