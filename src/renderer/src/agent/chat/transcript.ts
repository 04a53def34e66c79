// What a conversation shows at the moment, as its view reads it: the blocks, and which of them the agent is at.

import { computed, shallowReactive, watch } from 'vue'
import { aggregateBlocks } from '../blocks/aggregate.ts'
import { liveInteractiveCallIds, resolveProgressIndicator } from '../blocks/live-state.ts'
import { createTranscriptBlocks } from '../blocks/transcript-blocks.ts'
import { forgetQuestionAnswered, loadQuestionAnswered } from '../cards/card-records.ts'
import { requestIdOf } from '../cards/tool-request.ts'
import type { AgentMessage, TranscriptBlock, WebToolCall } from '../session/types.ts'
import type { useConversation } from '../session/use-conversation.ts'
import { isColdBootRunning } from '../transcript/boot-record.ts'

/** Blocks that say whether the agent is still at work on them. */
const AWAITED_TYPES: readonly TranscriptBlock['type'][] = ['step-group', 'task', 'render-result', 'todo']

export const useTranscript = (conversation: ReturnType<typeof useConversation>) => {
  const { messages, busy, canInteract, isTurnReturned, waitingMessageIds } = conversation
  const { refusedRequests, status, boot } = conversation

  const makeBlocks = createTranscriptBlocks()
  const isWaiting = ({ id }: AgentMessage): boolean => waitingMessageIds.value.includes(id)
  /** Without those that wait for the end of the turn: they close no question of the agent. */
  const begunMessages = computed(() =>
    messages.value.some(isWaiting) ? messages.value.filter(message => !isWaiting(message)) : messages.value,
  )
  const begunBlocks = computed(() => makeBlocks(begunMessages.value, busy.value))
  /** What the agent still says is no answer to a message that waits, so that stands below it. */
  const blocks = computed(() => {
    const waiting = messages.value.filter(isWaiting)
    return waiting.length === 0 ? begunBlocks.value : [...begunBlocks.value, ...aggregateBlocks(waiting)]
  })
  /** As one text: it stays the same for most words of an answer, and so do the cards that ask for it. */
  const liveCallIds = computed(() =>
    [...liveInteractiveCallIds(begunBlocks.value, canInteract.value, isTurnReturned.value)]
      .map(id => `${id}\n`)
      .join(''),
  )
  const isLive = (callId: string): boolean => liveCallIds.value.split('\n').includes(callId)

  const answeredHere = shallowReactive(new Set<string>())
  const isAnswered = (callId: string): boolean => answeredHere.has(callId) || loadQuestionAnswered(callId)

  watch(refusedRequests, refused => {
    for (const block of blocks.value) {
      if (block.type !== 'interactive' || !refused.includes(requestIdOf(block.toolCall))) continue
      answeredHere.delete(block.toolCall.id)
      forgetQuestionAnswered(block.toolCall.id)
    }
  })

  /** The newest: the card of an older one says that the agent has asked something since. */
  const question = computed((): WebToolCall | null => {
    if (!liveCallIds.value) return null
    const asked = blocks.value.findLast(
      block =>
        block.type === 'interactive' &&
        block.toolCall.function.name === 'question' &&
        isLive(block.toolCall.id) &&
        !isAnswered(block.toolCall.id),
    )
    return asked?.type === 'interactive' ? asked.toolCall : null
  })

  const lastMessage = computed(() => begunMessages.value.at(-1))
  const growingMessageId = computed(() => {
    const message = busy.value ? lastMessage.value : undefined
    return message?.role === 'assistant' && message.toolCalls.length === 0 ? message.id : null
  })
  const turnStart = computed(() =>
    begunBlocks.value.findLastIndex(block => block.type === 'user' && !block.injected),
  )
  /** As one text, for the same reason as `liveCallIds`. */
  const awaitedKeys = computed(() =>
    (busy.value ? begunBlocks.value.slice(turnStart.value + 1) : [])
      .map(({ type, key }) => (AWAITED_TYPES.includes(type) ? `${key}\n` : ''))
      .join(''),
  )

  return {
    blocks,
    isLive,
    isAnswered,
    markAnswered: (callId: string): void => void answeredHere.add(callId),
    question,
    growingMessageId,
    isAwaited: (key: string): boolean => awaitedKeys.value.split('\n').includes(key),
    /** Of the last block while a turn runs, or null. */
    runningEndKey: computed(() => (busy.value && begunBlocks.value.at(-1)?.key) || null),
    /** The last message of the user that has begun a turn, or null. */
    turnKey: computed(() => begunBlocks.value[turnStart.value]?.key ?? null),
    firstPrompt: computed(() => messages.value.find(({ role }) => role === 'user')?.content ?? ''),
    progress: computed(() =>
      resolveProgressIndicator({
        // A past conversation that goes on has to load first.
        busy: busy.value && blocks.value.length > 0,
        queued: status.value === 'queued',
        bootMidFlight: boot.value !== null && isColdBootRunning(boot.value),
        assistantPlaceholder: growingMessageId.value !== null && lastMessage.value?.content.trim() === '',
        awaitingUserInput: liveCallIds.value !== '',
      }),
    ),
  }
}
