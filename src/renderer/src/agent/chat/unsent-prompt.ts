// Keeps what the user has written to the agent when the view of a conversation closes before anyone has received it. A column
// also closes to make room for the folders or a summary. The next view of the same conversation restores the text.

import { defineStore } from 'pinia'
import { nextTick, onBeforeUnmount, onMounted } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import type { UnsentPrompt } from '../session/types.ts'
import type { ChatContext, ChatViewProps } from './chat-context.ts'
import type { AgentSubmitPayload } from './prompt/composer-state.ts'

/** What a prompt is about besides its text. Without `attachContext`, it is about what the user has open. */
export type PromptSubject = Pick<AgentSubmitPayload, 'skill'> &
  Partial<Pick<AgentSubmitPayload, 'attachContext'>> &
  Readonly<{ event?: ChatViewProps['attachCalendar'] }>

type WaitingPrompt = UnsentPrompt &
  Readonly<{
    /** The conversation that the prompt belongs to. Null for the next new conversation. */
    projectId: string | null
    subject: PromptSubject | null
  }>

const useUnsentPromptStore = defineStore('agentUnsentPrompts', () => {
  const user = useUserScope()
  /** In the order in which their views were closed. */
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
    /**
     * Calls `returnUnsent`, which ends the conversation, and returns the subject of the question that this puts back into the
     * composer.
     */
    recallSubject?: (returnUnsent: () => void) => PromptSubject | null
    restoreSubject?: (subject: PromptSubject) => void
  }>

/** Also ends the conversation when the view closes. */
export const useUnsentPrompt = (conversationView: View): void => {
  const { inputs, composer, conversation, projectId, recallSubject = recallNothing } = conversationView
  const store = useUnsentPromptStore()
  const shell = useNativeAgentShellStore()
  // After a sign-out, the view of the previous user closes late.
  const isSameUser = store.fence()

  onMounted(async () => {
    if (inputs.prefill || (!inputs.projectId && hasSeed(inputs))) return
    await nextTick()
    if (!composer.value || !isSameUser()) return
    const taken = store.take(inputs.projectId ?? null)
    // Each `takeBack` inserts its text before the existing one, so the last prompt goes first.
    for (const unsent of taken.toReversed()) composer.value.takeBack(unsent)
    const [prompt, ...others] = taken
    if (prompt?.subject && others.length === 0) conversationView.restoreSubject?.(prompt.subject)
  })

  onBeforeUnmount(() => {
    composer.value?.finishDictation()
    const typed = composer.value?.readUnsent()
    // Ending the conversation returns to the composer what was sent but not received.
    const recalled = recallSubject(conversation.dispose)
    const isOfUser = projectId.value !== null || isSeedOfUser(inputs)
    const unsent = isOfUser ? composer.value?.readUnsent() : typed
    const subject = isOfUser ? recalled : null
    if (!unsent || !isSameUser() || !(hasContent(unsent) || subject)) return
    // A deleted conversation is never opened again, so the text waits for a new one.
    const isDeleted = projectId.value !== null && shell.isDeleted(projectId.value)
    store.keep({ ...unsent, projectId: isDeleted ? null : projectId.value, subject })
  })
}

const recallNothing = (returnUnsent: () => void): null => {
  returnUnsent()
  return null
}

const hasContent = ({ text, images, files }: UnsentPrompt): boolean =>
  text.trim() !== '' || images.length + files.length > 0

/** Whether the view sends a first message on its own. */
export const hasSeed = ({ seed, seedImages = [], seedFiles = [] }: ChatViewProps): boolean =>
  Boolean(seed?.trim()) || seedImages.length + seedFiles.length > 0

/**
 * Whether the user has written the first message. A text of the application shows under another wording, unless it quotes the
 * user's words for a new rule.
 */
const isSeedOfUser = ({ seed = '', seedDisplay }: ChatViewProps): boolean =>
  !seedDisplay ||
  stripAgentPromptMetadata(seed) === seedDisplay.trim() ||
  seed.includes(`\n“${seedDisplay}”\n`)
