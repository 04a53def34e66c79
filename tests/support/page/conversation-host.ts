// Conversations with the agent over the running application's window, on its real bridge, without a screen that shows
// them. `conversation-window.ts` puts this into the page and drives it.

import { until } from '@vueuse/core'
import { createPinia, setActivePinia } from 'pinia'
import { watch } from 'vue'
import type { AgentMessage } from '#renderer/agent/session/types.ts'
import { useConversation } from '#renderer/agent/session/use-conversation.ts'
import { initI18n } from '#renderer/core/i18n/i18n.ts'

type Conversation = ReturnType<typeof useConversation>

let shown: Conversation | undefined

const isAnswered = ({ messages }: Conversation, callId: string): boolean =>
  messages.value.some(({ toolCallId }) => toolCallId === callId)

/** Chooses the first answer, as soon as the agent asks. */
const answerQuestions = (conversation: Conversation): void => {
  const answered = new Set<string>()
  watch([conversation.messages, conversation.canInteract], ([messages, canInteract]) => {
    for (const { id, name, args } of messages.flatMap(({ toolCalls }) => toolCalls)) {
      const isAsked = name === 'question' || name === 'permission'
      if (!canInteract || !isAsked || answered.has(id) || isAnswered(conversation, id)) continue
      answered.add(id)
      const { request_id: requestId, questions = [] } = JSON.parse(args)
      if (name === 'permission') conversation.answerPermission(requestId, 'once')
      else
        conversation.answerQuestion(
          requestId,
          questions.map(({ options }: { options: { label: string }[] }) => [options[0]?.label ?? 'Yes']),
        )
    }
  })
}

const open = (): Conversation => {
  shown?.dispose()
  shown = useConversation()
  shown.subscribe()
  answerQuestions(shown)
  return shown
}

const host = {
  open,
  /** The one that was opened last. */
  shown: () => shown,

  /** Begins a conversation. Settles at the end of its first turn with the id of its project. */
  async play(prompt: string): Promise<string | null> {
    const conversation = open()
    conversation.startNew(prompt)
    await until(conversation.busy).toBe(false)
    return conversation.projectId.value
  },

  /** Settles when the agent has told all that happened. */
  async reopen(projectId: string): Promise<void> {
    const conversation = open()
    await conversation.resumeProject(projectId)
    await until(conversation.status).toBe('ready')
  },

  /** Stored messages do not say whether a call has failed. */
  messages: (): readonly AgentMessage[] =>
    shown?.messages.value.map(({ messageType: _, ...message }) => message) ?? [],
}

export type ConversationHost = typeof host

setActivePinia(createPinia())
void initI18n()
Object.assign(window, { conversationHost: host })
