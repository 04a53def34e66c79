// Keeps the blocks of a conversation up to date while an answer grows. Only the last turn is rebuilt for each word: in a long
// conversation, rebuilding the others would take far too long.

import type { AgentMessage, TranscriptBlock } from '../session/types.ts'
import { aggregateBlocks } from './aggregate.ts'
import { stabilizeBlocks } from './stabilize.ts'
import { attachVedovudSourcesToTurns } from './turn-sources.ts'

type EarlierTurns = Readonly<{
  messages: readonly AgentMessage[]
  callIds: ReadonlySet<string>
  blocks: readonly TranscriptBlock[]
}>

const makeBlocks = (
  messages: readonly AgentMessage[],
  isAnswering: boolean,
  drawn: readonly TranscriptBlock[],
): readonly TranscriptBlock[] =>
  stabilizeBlocks(drawn, attachVedovudSourcesToTurns(aggregateBlocks(messages), isAnswering))

const NO_TURNS: EarlierTurns = { messages: [], callIds: new Set(), blocks: [] }

const addTurns = (
  earlier: EarlierTurns,
  messages: readonly AgentMessage[],
  drawn: readonly TranscriptBlock[],
): EarlierTurns => {
  const added = messages.slice(earlier.messages.length)
  const isContinued =
    earlier.messages.every((message, index) => message === messages[index]) &&
    !added.some(message => belongsToCalls(message, earlier.callIds))
  if (!isContinued) return addTurns(NO_TURNS, messages, drawn)
  return {
    messages,
    callIds: new Set([
      ...earlier.callIds,
      ...added.flatMap(({ toolCalls }) => toolCalls.map(({ id }) => id)),
    ]),
    blocks: [...earlier.blocks, ...makeBlocks(added, false, drawn.slice(earlier.blocks.length))],
  }
}

/** Each view of a conversation creates one. Blocks that have not changed stay the same objects. */
export const createTranscriptBlocks = () => {
  let earlier = NO_TURNS
  let shown: readonly TranscriptBlock[] = []

  return (messages: readonly AgentMessage[], isAnswering: boolean): readonly TranscriptBlock[] => {
    const turnStart = messages.findLastIndex(({ role, injected }) => role === 'user' && !injected)
    const before = messages.slice(0, Math.max(0, turnStart))
    const turn = messages.slice(before.length)
    if (!isSameList(earlier.messages, before)) earlier = addTurns(earlier, before, shown)
    if (turn.some(message => belongsToCalls(message, earlier.callIds))) {
      shown = makeBlocks(messages, isAnswering, shown)
      return shown
    }
    const blocks = [...earlier.blocks, ...makeBlocks(turn, isAnswering, shown.slice(earlier.blocks.length))]
    if (!isSameList(shown, blocks)) shown = blocks
    return shown
  }
}

/**
 * Whether a message belongs to an earlier call: a late result does, and some servers reuse an id, which the blocks must then
 * tell apart.
 */
const belongsToCalls = (
  { toolCallId = '', toolCalls }: AgentMessage,
  callIds: ReadonlySet<string>,
): boolean => callIds.has(toolCallId) || toolCalls.some(({ id }) => callIds.has(id))

const isSameList = (one: readonly unknown[], other: readonly unknown[]): boolean =>
  one.length === other.length && one.every((item, index) => item === other[index])
