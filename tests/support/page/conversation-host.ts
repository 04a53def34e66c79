// Conversations with the agent over the running application's window, on its real bridge, without a screen that shows
// them. `conversation-window.ts` puts this into the page and drives it.

import { until } from '@vueuse/core'
import { createPinia, type Pinia, setActivePinia } from 'pinia'
import { watch } from 'vue'
import { aggregateBlocks } from '#renderer/agent/blocks/aggregate.ts'
import { attachVedovudSourcesToTurns } from '#renderer/agent/blocks/turn-sources.ts'
import { useConversation } from '#renderer/agent/session/use-conversation.ts'
import { initI18n } from '#renderer/core/i18n/i18n.ts'

type Conversation = ReturnType<typeof useConversation>

let opened: Conversation | undefined

/** The one that was opened last. */
const shown = (): Conversation => {
  if (!opened) throw new Error('No conversation is open')
  return opened
}

const isAnswered = ({ messages }: Conversation, callId: string): boolean =>
  messages.value.some(({ toolCallId }) => toolCallId === callId)

type Question = Readonly<{ header: string; options?: readonly Readonly<{ label: string }>[] }>

/** Without options the agent asks for a mailbox, or for the user's own words. */
const firstAnswerTo = ({ header, options = [] }: Question): readonly string[] =>
  header === 'connector_setup' ? ['skipped:imap_email'] : [options[0]?.label ?? 'Yes']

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
      else conversation.answerQuestion(requestId, questions.map(firstAnswerTo))
    }
  })
}

const open = (): Conversation => {
  opened?.dispose()
  opened = useConversation()
  opened.subscribe()
  answerQuestions(opened)
  return opened
}

const host = {
  open,
  shown,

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

  /** As a screen draws them. Stored messages do not say whether a call has failed, so that is left out. */
  blocks(): unknown {
    const { messages, busy } = shown()
    const blocks = attachVedovudSourcesToTurns(aggregateBlocks(messages.value), busy.value)
    return JSON.parse(JSON.stringify(blocks, (key, value) => (key === 'messageType' ? undefined : value)))
  },
}

/** With the stores of the window, a conversation knows what the user does on its screens. */
const findWindowStores = (): Pinia | undefined => {
  const root = document.querySelector('#app')
  return root && Reflect.get(root, '__vue_app__')?.config.globalProperties.$pinia
}

setActivePinia(findWindowStores() ?? createPinia())
void initI18n()
Object.assign(window, { conversationHost: host })
