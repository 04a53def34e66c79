// What the user has written to the agent stays when the view of the conversation closes before anybody has got it: a
// column also gives way to the folders, or to a summary. The next view of the same conversation has it again.

import { defineStore } from 'pinia'
import { nextTick, onBeforeUnmount, onMounted } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import type { UnsentPrompt } from '../session/types.ts'
import type { ChatContext, ChatViewProps } from './chat-context.ts'

const useUnsentPromptStore = defineStore('agentUnsentPrompts', () => {
  const user = useUserScope()
  /** By project, each list in the order in which the views closed. Those without one belong to the next new conversation. */
  const prompts = new Map<string | null, readonly UnsentPrompt[]>()
  user.onSignOut(() => prompts.clear())
  return { fence: user.fence, prompts }
})

type View = Pick<ChatContext, 'inputs' | 'composer' | 'projectId'> &
  Readonly<{ conversation: Pick<ChatContext['conversation'], 'dispose'> }>

/** Ends the conversation with the view. */
export const useUnsentPrompt = ({ inputs, composer, conversation, projectId }: View): void => {
  const { prompts, fence } = useUnsentPromptStore()
  // The view of the last user closes after their sign-out.
  const isSameUser = fence()

  onMounted(async () => {
    if (inputs.prefill || (!inputs.projectId && hasSeed(inputs))) return
    const project = inputs.projectId ?? null
    const waiting = prompts.get(project) ?? []
    prompts.delete(project)
    await nextTick()
    // Each is put before the later ones.
    for (const unsent of waiting.toReversed()) composer.value?.takeBack(unsent)
  })

  onBeforeUnmount(() => {
    const typed = composer.value?.readUnsent()
    // What was sent and nobody has got goes back to the composer.
    conversation.dispose()
    const isOfUser = projectId.value !== null || isSeedOfUser(inputs)
    const unsent = isOfUser ? composer.value?.readUnsent() : typed
    if (!unsent || !isSameUser()) return
    if (unsent.text.trim() || unsent.images.length + unsent.files.length > 0)
      prompts.set(projectId.value, [...(prompts.get(projectId.value) ?? []), unsent])
  })
}

/** Whether the view sends a first message by itself. */
export const hasSeed = ({ seed, seedImages = [], seedFiles = [] }: ChatViewProps): boolean =>
  Boolean(seed?.trim()) || seedImages.length + seedFiles.length > 0

/** What the application has written shows as something else than its words. For a new rule it quotes those of the user. */
const isSeedOfUser = ({ seed = '', seedDisplay }: ChatViewProps): boolean =>
  !seedDisplay ||
  stripAgentPromptMetadata(seed) === seedDisplay.trim() ||
  seed.includes(`\n“${seedDisplay}”\n`)
