// The context that every part of the assistant's panel gets: the composer that it writes for, its state, and dictation.

import { nextTick, shallowRef } from 'vue'
import { appendSpokenWords, useVoiceInput } from '#renderer/composables/voice-input.ts'
import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useAgentLanguage } from '#renderer/core/preferences/agent-language.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type { GivenProperties } from '#shared/telemetry/build-event.ts'
import type { AiWritePanelEvents, AiWritePanelInputs } from '../panel-contract.ts'
import { type AiWriteInteractionEntry, createAiWritePanelFields } from '../panel-state.ts'
import { findPreviewElement } from '../session/clean-body.ts'
import { createAiWriteFunnelRounds } from './turn-funnel.ts'

export type AiWritePanelEmit = <Name extends keyof AiWritePanelEvents>(
  name: Name,
  ...payload: AiWritePanelEvents[Name]
) => void

export type PanelContext = ReturnType<typeof createPanelContext>

type InteractionStatus = Extract<AiWriteInteractionEntry, { role: 'assistant' }>['metadata']['status']

type ArrivingText = Readonly<{ stop(): void; remove(): void }>

const SURFACE = { surface: 'composer' } as const

export const createPanelContext = (inputs: Readonly<AiWritePanelInputs>, emit: AiWritePanelEmit) => {
  const fields = createAiWritePanelFields()
  const promptInput = shallowRef<HTMLTextAreaElement | null>(null)
  const { track } = useTracking()
  const agentLanguage = useAgentLanguage()
  /** The text that is arriving for the running turn. */
  let arriving: ArrivingText | null = null

  const focusPrompt = async (): Promise<void> => {
    await nextTick()
    promptInput.value?.focus({ preventScroll: true })
  }
  /**
   * Focuses the prompt, unless the user has begun to write in the message in the meantime. For changes that come some
   * time after a click.
   */
  const focusPromptIfFree = async (): Promise<void> => {
    const { activeElement, body } = document
    if (activeElement === body || inputs.session.anchorEl?.contains(activeElement)) await focusPrompt()
  }
  const dictation = useVoiceInput({
    logTag: '[AiWrite]',
    insertText(text) {
      fields.prompt = appendSpokenWords(fields.prompt, text)
      // With the focus in the field, Enter sends the prompt.
      void focusPromptIfFree()
    },
  })

  return {
    inputs,
    emit,
    fields,
    dictation,
    promptInput,
    log: getLogger('AiWrite'),
    track: (event: string, properties: GivenProperties = {}): void =>
      track(event, { mode: inputs.mode, ...properties }),
    funnel: createAiWriteFunnelRounds({
      start: feature => featureFunnel.start(feature, SURFACE),
      result: (feature, outcome) => {
        if (outcome.ok) featureFunnel.ok(feature, SURFACE)
        else featureFunnel.fail(feature, { ...SURFACE, reason: outcome.reason })
      },
    }),
    /** Whether the assistant answers with changes of the draft, and not with a text. */
    isV2Pipeline: (): boolean => appPreferences.aiWriteV2Effective,

    loadLanguage: agentLanguage.ensureLoaded,
    /** The language in which the assistant is to write. */
    contentLanguage: (): string => agentLanguage.contentLanguage(uiLocale()),

    /** The element that holds the proposed text. */
    findGenerated: (): Element | null =>
      findPreviewElement(inputs.editorElement, fields.generatedContentContainerId),

    focusPrompt,
    focusPromptIfFree,

    setV2InteractionStatus(interactionId: string, status: InteractionStatus): void {
      fields.v2InteractionHistory = fields.v2InteractionHistory.map(entry =>
        entry.role === 'assistant' && entry.metadata.interaction_id === interactionId
          ? { ...entry, metadata: { ...entry.metadata, status } }
          : entry,
      )
    },

    /** Whether the running turn has nothing yet that the user could accept: no text arrives for it. */
    isAwaitingProposal: (): boolean => fields.isGenerating && arriving === null,
    followText(text: ArrivingText): void {
      arriving = text
    },
    /** Ends the arriving text. What there is of it stays as a result. */
    keepArrivedText: (): void => arriving?.stop(),
    dropArrivedText(): void {
      arriving?.remove()
      arriving = null
    },
    endTurn(): void {
      arriving = null
      Object.assign(fields, {
        isGenerating: false,
        currentReqId: null,
        abortController: null,
        activeQuickAction: null,
        toolStatusKeysInFlight: [],
      } satisfies Partial<typeof fields>)
    },
    /** Puts a prompt that has brought nothing back into its field, so that nobody has to type it again. */
    restorePrompt(): boolean {
      const last = fields.chatHistory.at(-1)
      if (fields.prompt.trim() || last?.type !== 'user') return false
      fields.chatHistory = fields.chatHistory.slice(0, -1)
      fields.prompt = last.content
      return true
    },
  }
}
