// The current state of a conversation for its view: the blocks, and which of them the agent is working on.

import { computed, shallowReactive, watch } from 'vue'
import { aggregateBlocks } from '../blocks/aggregate.ts'
import { liveInteractiveCallIds, resolveProgressIndicator } from '../blocks/live-state.ts'
import { createTranscriptBlocks } from '../blocks/transcript-blocks.ts'
import { forgetQuestionAnswered, loadQuestionAnswered } from '../cards/card-records.ts'
import { requestIdOf } from '../cards/tool-request.ts'
import type { AgentMessage, TranscriptBlock, WebToolCall } from '../session/types.ts'
import type { useConversation } from '../session/use-conversation.ts'
import { isColdBootRunning } from '../transcript/boot-record.ts'

/** Types of blocks that show whether the agent is still working on them. */
const AWAITED_TYPES: readonly TranscriptBlock['type'][] = ['step-group', 'task', 'render-result', 'todo']

export const useTranscript = (conversation: ReturnType<typeof useConversation>) => {
  const { messages, busy, canInteract, isTurnReturned, waitingMessageIds } = conversation
  const { refusedRequests, status, boot } = conversation

  const makeBlocks = createTranscriptBlocks()
  const isWaiting = ({ id }: AgentMessage): boolean => waitingMessageIds.value.includes(id)
  /** Leaves out messages that wait for the end of the turn, because they do not close the agent's questions. */
  const begunMessages = computed(() =>
    messages.value.some(isWaiting) ? messages.value.filter(message => !isWaiting(message)) : messages.value,
  )
  const begunBlocks = computed(() => makeBlocks(begunMessages.value, busy.value))
  /** Waiting messages come last: what the agent still writes does not answer them. */
  const blocks = computed(() => {
    const waiting = messages.value.filter(isWaiting)
    return waiting.length === 0 ? begunBlocks.value : [...begunBlocks.value, ...aggregateBlocks(waiting)]
  })
  /** Joined to one text, which rarely changes while an answer grows. So the cards that depend on it are rarely redrawn. */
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

  /** Only the newest question. The card of an older one says that another question has followed. */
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
  /** Joined to one text for the same reason as `liveCallIds`. */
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
    /** The key of the last block while a turn is running, or null. */
    runningEndKey: computed(() => (busy.value && begunBlocks.value.at(-1)?.key) || null),
    /** The key of the user's last message that has begun a turn, or null. */
    turnKey: computed(() => begunBlocks.value[turnStart.value]?.key ?? null),
    firstPrompt: computed(() => messages.value.find(({ role }) => role === 'user')?.content ?? ''),
    progress: computed(() =>
      resolveProgressIndicator({
        // A past conversation that is still running has to load first.
        busy: busy.value && blocks.value.length > 0,
        queued: status.value === 'queued',
        bootMidFlight: boot.value !== null && isColdBootRunning(boot.value),
        assistantPlaceholder: growingMessageId.value !== null && lastMessage.value?.content.trim() === '',
        awaitingUserInput: liveCallIds.value !== '',
      }),
    ),
  }
}
