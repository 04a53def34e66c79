// Puts a question about a draft into a conversation: as soon as the agent has time for it, and never over what the user
// has written without asking.

import { useEventListener } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import type { AgentComposerHandoff } from '#renderer/core/ports/agent-dock.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { AgentReceiver } from '../agent-file-modal-store.ts'
import type { AgentPromptComposer } from './prompt/composer-state.ts'

type Host = Readonly<{
  /** Null while it is not on show. */
  composer: Readonly<Ref<AgentPromptComposer | null>>
  /** The conversation takes no prompt now. */
  isBusy: () => boolean
  onQueued: () => void
}>

export const useAiWriteAgentContinuation = ({ composer, isBusy, onQueued }: Host) => {
  const pending = shallowRef<AgentComposerHandoff | null>(null)

  const prefillState = computed(() => {
    const ignoreAutomaticContext = pending.value?.kind === 'send-check'
    return composer.value?.getPrefillState({ ignoreAutomaticContext }) ?? 'blocked'
  })
  const canApply = computed(() => !isBusy() && prefillState.value !== 'blocked')
  const needsReplacement = computed(() => prefillState.value === 'occupied')

  /** Answers whether the question is in the composer now. */
  const apply = ({ replace = false, focus = true } = {}): boolean => {
    const prompt = composer.value
    if (!prompt || !pending.value || !canApply.value || (needsReplacement.value && !replace)) return false
    const { kind = 'ai-write', question, title, context: content, files = [] } = pending.value
    // The user has already decided to ask this. What the assistant was asked to write they may still want to change.
    const isSentAtOnce = kind === 'send-check'
    // The skill and the files of the prompt that gives way would go along with the question.
    if (isSentAtOnce || replace) prompt.prepareHandoff()
    prompt.setText(question)
    prompt.setAttachContext(
      { kind, title, content, ...omitUndefined({ files: files.length > 0 ? files : undefined }) },
      { focus },
    )
    pending.value = null
    if (isSentAtOnce) prompt.submit({ focus })
    return true
  }

  // Whoever went on writing their mail meanwhile would write the next letters into the prompt.
  let hasWrittenOn = false
  useEventListener(document, 'input', () => {
    hasWrittenOn = true
  })
  const isWriting = () => document.activeElement?.matches('input, textarea, [contenteditable]') ?? false
  // The composer first has to hear that the conversation takes prompts again.
  watch([pending, canApply, needsReplacement], async () => {
    await nextTick()
    apply({ focus: !(hasWrittenOn && isWriting()) })
  })
  const cancel = (): void => {
    pending.value = null
  }
  onScopeDispose(cancel)

  return {
    /** Takes the place of one that still waits. */
    target: shallowRef<AgentReceiver>(handoff => {
      pending.value = handoff
      hasWrittenOn = false
      onQueued()
    }),
    pending,
    canApply,
    needsReplacement,
    apply,
    cancel,
  }
}
