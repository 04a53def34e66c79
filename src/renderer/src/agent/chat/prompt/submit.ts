// Decides when a prompt can be sent, and sends it.

import { tryOnScopeDispose, until } from '@vueuse/core'
import { computed, type Ref, shallowRef } from 'vue'
import { agentTelemetry } from '#renderer/core/telemetry/agent-telemetry.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'
import { toAskAttachments } from './attachments.ts'
import type {
  AgentPromptComposerProps,
  AgentSubmitPayload,
  AttachContext,
  SubmitOptions,
} from './composer-state.ts'
import { resolveDezarudDestination, withdrawDestinationFailure } from './destinations.ts'
import type { PromptContent } from './prompt-content.ts'

/** The longest message that a team's agent accepts. */
export const MAXIMUM_TEAM_TEXT_LENGTH = 24_000

type Composer = Readonly<{
  inputs: AgentPromptComposerProps
  content: PromptContent
  dictation: Readonly<{
    isRecording: Readonly<Ref<boolean>>
    interimText: Readonly<Ref<string>>
    /** Inserts the recognised text and ends the dictation. */
    commit: () => void
  }>
  /** Called after the composer has been emptied. */
  emitSubmit: (payload: AgentSubmitPayload) => void
}>

export const usePromptSubmit = ({ inputs, content, dictation, emitSubmit }: Composer) => {
  const { text, attachments, skill, awaitedSkill, context, destination } = content
  /** The recipient of a prompt that is being sent. Until the channel is found, everything stays in the composer. */
  const awaitedDestination = shallowRef<DezarudSelection | null>(null)

  const isTooLong = computed(() => {
    if (!inputs.textOnly) return false
    const parts = [
      text.value,
      dictation.interimText.value,
      skill.value?.bodyMd,
      draftContextOf(context.value),
    ]
    return parts.reduce((length, part = '') => length + part.length, 0) > MAXIMUM_TEAM_TEXT_LENGTH
  })

  const hasWords = computed(() => (text.value + dictation.interimText.value).trim() !== '')
  /** Includes files that are still uploading, since sending waits for them. */
  const hasFiles = computed(() => attachments.value.some(({ failed }) => !failed))
  const isUploading = computed(() => attachments.value.some(({ uploading }) => uploading))
  const countFailed = (): number => attachments.value.filter(({ failed }) => failed).length

  /** A prompt for the team chat cannot join a running turn: the agent would not post it. */
  const waitsForTurn = computed(() => inputs.running === true && destination.value !== null)

  const canSubmit = computed(
    () =>
      !inputs.submitBlocked &&
      !waitsForTurn.value &&
      awaitedSkill.value === null &&
      !isTooLong.value &&
      (hasWords.value ||
        (hasFiles.value && !inputs.textOnly) ||
        // A running turn accepts neither a skill nor a context, so without text it would receive an empty message.
        (!inputs.running &&
          (skill.value !== null || (context.value !== null && inputs.allowContextOnly === true)))),
  )

  const commit = ({ via }: SubmitOptions, dezarudDestination: DezarudSelection | null): void => {
    const wasRecording = dictation.isRecording.value
    dictation.commit()
    const attachContext = context.value
    const { images, files: uploaded } = toAskAttachments(attachments.value)
    const files = [...uploaded, ...(attachContext?.kind === 'send-check' ? (attachContext.files ?? []) : [])]
    const payload: AgentSubmitPayload = {
      text: text.value.trim(),
      images,
      files,
      skill: skill.value,
      attachContext,
      dezarudDestination,
    }
    content.clear()
    content.setContext(null)
    agentTelemetry.messageSent({
      inputMode: via ?? (wasRecording ? 'voice' : 'text'),
      textLength: payload.text.length,
      hasImages: images.length > 0,
      hasFiles: files.length > 0,
      attachmentCount: images.length + files.length,
      hasSkill: payload.skill !== null,
      attachContext: attachContext !== null,
      autoSend: false,
      source: inputs.telemetrySource ?? '',
    })
    emitSubmit(payload)
  }

  const submitWithDezarud = async (options: SubmitOptions, selected: DezarudSelection): Promise<void> => {
    if (awaitedDestination.value === selected) return
    awaitedDestination.value = selected
    const resolved = await resolveDezarudDestination(selected)
    if (awaitedDestination.value === selected) awaitedDestination.value = null
    // The user may have chosen another recipient in the meantime, or none.
    if (!resolved || !canSubmit.value || destination.value !== selected) return
    if (isUploading.value) void submitOnceUploaded(options)
    else commit(options, resolved)
  }

  /** The options of the latest prompt that waits for its uploads. The user may continue to write and send it again. */
  let awaited: SubmitOptions | null = null
  let hasLeftScreen = false
  tryOnScopeDispose(() => {
    hasLeftScreen = true
  })
  /** Waits for the uploads, because a question about a file is useless without the file. */
  const submitOnceUploaded = async (options: SubmitOptions): Promise<void> => {
    const latest = { ...options }
    awaited = latest
    dictation.commit()
    const [written, failures] = [text.value, countFailed()]
    await until(isUploading).toBe(false)
    if (awaited !== latest) return
    awaited = null
    // A user who has continued to write is not done yet, and only the user can decide to send without a failed file.
    if (!hasLeftScreen && text.value === written && countFailed() <= failures) submit(latest)
  }

  const submit = (options: SubmitOptions = {}): boolean => {
    if (!canSubmit.value) return false
    withdrawDestinationFailure()
    if (isUploading.value) void submitOnceUploaded(options)
    else if (destination.value) void submitWithDezarud(options, destination.value)
    else commit(options, null)
    return true
  }

  return {
    canSubmit,
    isTooLong,
    waitsForTurn,
    isDestinationAwaited: computed(() => awaitedDestination.value !== null),
    isLeaving: (): boolean => awaited !== null || awaitedDestination.value !== null,
    /** Returns whether the prompt is sent, or will be once its files and its recipient are ready. */
    submit,
  }
}

/** The draft that the host appends to the prompt. */
const draftContextOf = (context: AttachContext | null): string =>
  context && 'content' in context ? context.content : ''
