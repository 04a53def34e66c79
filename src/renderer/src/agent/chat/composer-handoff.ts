// Puts a question about a draft into a conversation as soon as the agent is free. Never replaces what the user has written
// without asking.

import { useEventListener } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import type { AgentComposerHandoff } from '#renderer/core/ports/agent-dock.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { AgentReceiver } from '../agent-file-modal-store.ts'
import type { AgentPromptComposer } from './prompt/composer-state.ts'

type Host = Readonly<{
  /** Null while the composer is not on screen. */
  composer: Readonly<Ref<AgentPromptComposer | null>>
  /** True while the conversation accepts no prompt. */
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

  /** Returns whether the question is now in the composer. */
  const apply = ({ replace = false, focus = true } = {}): boolean => {
    const prompt = composer.value
    if (!prompt || !pending.value || !canApply.value || (needsReplacement.value && !replace)) return false
    const { kind = 'ai-write', question, title, context: content, files = [] } = pending.value
    // For this kind, the user has already decided to ask. Other questions may still be edited.
    const isSentAtOnce = kind === 'send-check'
    // The skill and the files of the replaced prompt would otherwise be sent with the question.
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

  // Without this, a user who has continued to write an e-mail would suddenly type into the prompt.
  let hasWrittenOn = false
  useEventListener(document, 'input', () => {
    hasWrittenOn = true
  })
  const isWriting = () => document.activeElement?.matches('input, textarea, [contenteditable]') ?? false
  // First let the composer update: it may not know yet that the conversation accepts prompts again.
  watch([pending, canApply, needsReplacement], async () => {
    await nextTick()
    apply({ focus: !(hasWrittenOn && isWriting()) })
  })
  const cancel = (): void => {
    pending.value = null
  }
  onScopeDispose(cancel)

  return {
    /** Replaces a question that is still waiting. */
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
