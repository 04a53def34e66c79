// What the user has written to the agent stays when the view of the conversation closes before anybody has got it: a
// column also gives way to the folders, or to a summary. The next view of the same conversation has it again.

import { defineStore } from 'pinia'
import { nextTick, onBeforeUnmount, onMounted } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import type { UnsentPrompt } from '../session/types.ts'
import type { ChatContext, ChatViewProps } from './chat-context.ts'
import type { AgentSubmitPayload } from './prompt/composer-state.ts'

/** What a question is about beside its words. Without `attachContext` that is what the user has before them. */
export type PromptSubject = Pick<AgentSubmitPayload, 'skill'> &
  Partial<Pick<AgentSubmitPayload, 'attachContext'>> &
  Readonly<{ event?: ChatViewProps['attachCalendar'] }>

type WaitingPrompt = UnsentPrompt &
  Readonly<{
    /** Of the conversation to which it belongs. Null: to the next new one. */
    projectId: string | null
    subject: PromptSubject | null
  }>

const useUnsentPromptStore = defineStore('agentUnsentPrompts', () => {
  const user = useUserScope()
  /** In the order in which their views closed. */
  const state = user.state(() => ({ waiting: [] as readonly WaitingPrompt[] }))
  return {
    fence: user.fence,
    take(projectId: string | null): readonly WaitingPrompt[] {
      const taken = state.waiting.filter(prompt => prompt.projectId === projectId)
      state.waiting = state.waiting.filter(prompt => !taken.includes(prompt))
      return taken
    },
    keep(prompt: WaitingPrompt): void {
      state.waiting = [...state.waiting, prompt]
    },
  }
})

type View = Pick<ChatContext, 'inputs' | 'composer' | 'projectId'> &
  Readonly<{
    conversation: Pick<ChatContext['conversation'], 'dispose'>
    /** Lets the conversation go, and answers what the question was about that has come back with that. */
    recallSubject?: (letGo: () => void) => PromptSubject | null
    restoreSubject?: (subject: PromptSubject) => void
  }>

/** Ends the conversation with the view. */
export const useUnsentPrompt = (conversationView: View): void => {
  const { inputs, composer, conversation, projectId, recallSubject = letGoAlone } = conversationView
  const store = useUnsentPromptStore()
  const shell = useNativeAgentShellStore()
  // The view of the last user closes after their sign-out.
  const isSameUser = store.fence()

  onMounted(async () => {
    if (inputs.prefill || (!inputs.projectId && hasSeed(inputs))) return
    await nextTick()
    if (!composer.value || !isSameUser()) return
    const taken = store.take(inputs.projectId ?? null)
    // Each is put before the later ones.
    for (const unsent of taken.toReversed()) composer.value.takeBack(unsent)
    const [prompt, ...others] = taken
    if (prompt?.subject && others.length === 0) conversationView.restoreSubject?.(prompt.subject)
  })

  onBeforeUnmount(() => {
    composer.value?.finishDictation()
    const typed = composer.value?.readUnsent()
    // What was sent and nobody has got goes back to the composer.
    const recalled = recallSubject(conversation.dispose)
    const isOfUser = projectId.value !== null || isSeedOfUser(inputs)
    const unsent = isOfUser ? composer.value?.readUnsent() : typed
    const subject = isOfUser ? recalled : null
    if (!unsent || !isSameUser() || !(hasContent(unsent) || subject)) return
    // Nobody opens a deleted conversation again. Its words wait for a new one.
    const isDeleted = projectId.value !== null && shell.isDeleted(projectId.value)
    store.keep({ ...unsent, projectId: isDeleted ? null : projectId.value, subject })
  })
}

const letGoAlone = (letGo: () => void): null => {
  letGo()
  return null
}

const hasContent = ({ text, images, files }: UnsentPrompt): boolean =>
  text.trim() !== '' || images.length + files.length > 0

/** Whether the view sends a first message by itself. */
export const hasSeed = ({ seed, seedImages = [], seedFiles = [] }: ChatViewProps): boolean =>
  Boolean(seed?.trim()) || seedImages.length + seedFiles.length > 0

/** What the application has written shows as something else than its words. For a new rule it quotes those of the user. */
const isSeedOfUser = ({ seed = '', seedDisplay }: ChatViewProps): boolean =>
  !seedDisplay ||
  stripAgentPromptMetadata(seed) === seedDisplay.trim() ||
  seed.includes(`\n“${seedDisplay}”\n`)
