// What a running turn shows besides its blocks.

import type { TranscriptBlock } from '../session/types.ts'

/**
 * The calls whose cards the user can answer now. A question from before the user's last message is closed, unless the agent
 * has gone back to it.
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
    /** The agent's answer has begun, and is still empty. */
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
