// Ends turns (accepted, discarded or stopped), and closes the panel.

import { elementAt } from '../../editor/element-at.ts'
import {
  AI_WRITE_GENERATED_SELECTOR,
  AI_WRITE_PREVIEW_SELECTOR,
  AI_WRITE_REPLACED_SELECTOR,
  isInsideAiWriteAnchor,
} from '../marks.ts'
import { createAiWritePanelFields } from '../panel-state.ts'
import { createProposalAccept } from '../proposals/proposal-accept.ts'
import type { ProposalPreview } from '../proposals/proposal-preview.ts'
import { hasVisibleContent } from '../session/join-halves.ts'
import type { PanelContext } from './panel-context.ts'
import { findLastDraftTurn } from './request-body.ts'
import { aiWriteV1Outcome } from './turn-funnel.ts'

export const createSettling = (panel: PanelContext, preview: ProposalPreview) => {
  const { inputs, emit, fields, funnel, track, dictation } = panel
  const { session, editorElement } = inputs

  const hasMark = (selector: string): boolean => editorElement.querySelector(selector) !== null
  const hasPrompt = (): boolean => fields.prompt.trim() !== ''
  const showsPreview = (): boolean => {
    const generated = panel.findGenerated()
    return generated !== null && hasVisibleContent(generated)
  }
  const changesEnvelope = (): boolean => {
    const { subject, recipients } = fields.v2Preview?.applied.changed ?? {}
    return subject === true || recipients === true
  }

  const abortTurn = (): void => {
    const { abortController, currentReqId, isGenerating } = fields
    if (currentReqId) funnel.close(currentReqId, aiWriteV1Outcome('aborted'))
    // The abort puts back what waited before this turn, in place of what the turn has shown.
    abortController?.abort()
    panel.endTurn()
    // At once, because the code that parks the panel reads its state right after this.
    if (isGenerating) panel.restorePrompt()
    preview.restoreWaitingProposal()
  }

  const handleStop = (): void => {
    const { isGenerating, turnStartedAt } = fields
    panel.keepArrivedText()
    abortTurn()
    if (!isGenerating) return
    const had_content = fields.hasGeneratedContent
    track('ai_write_generation_stopped', { duration_ms: Date.now() - turnStartedAt, had_content })
  }

  /** Ends the turn and removes what has arrived. What it had replaced stands there again. */
  const dropRunningTurn = (): void => {
    panel.dropArrivedText()
    handleStop()
  }

  const resetState = (): void => {
    dictation.cleanup()
    if (fields.v2Preview) panel.setV2InteractionStatus(fields.v2Preview.interactionId, 'discarded')
    preview.restoreAnchorHome()
    const { abortController, currentReqId, turnStartedAt, v2InteractionHistory } = fields
    const { dynamicSuggestions, isFetchingSuggestions, suggestionsSequence, sessionEpoch } = fields
    Object.assign(fields, {
      ...createAiWritePanelFields(),
      abortController,
      currentReqId,
      turnStartedAt,
      v2InteractionHistory,
      dynamicSuggestions,
      isFetchingSuggestions,
      suggestionsSequence,
      sessionEpoch: sessionEpoch + 1,
    })
  }

  const acceptProposal = createProposalAccept(panel, preview, resetState)

  const handleAccept = (): void => {
    if (panel.isAwaitingProposal()) return
    if (fields.v2Preview) {
      acceptProposal()
      return
    }
    if (fields.isGenerating) handleStop()
    const bodyBefore = session.serializeBody()
    const shown = session.acceptPreview()
    const aiHtml = shown?.trim() ? shown : (findLastDraftTurn(fields.chatHistory)?.content ?? null)
    const { generatedMetadata: metadata } = fields
    resetState()
    emit('accept', { content: null, metadata, aiHtml, bodyBefore })
    emit('close')
  }

  const handleDiscard = (): void => {
    handleStop()
    preview.revert()
    session.discardPreview()
    resetState()
    emit('discard')
    emit('close')
  }

  const dismiss = (trigger: 'escape' | 'editor_blank_click' | 'editor_click'): void => {
    const hadPrompt = hasPrompt()
    track('ai_write_dismissed', { trigger, had_prompt: hadPrompt })
    emit('dismissed', { hadPrompt })
    emit('close')
  }

  const showDiscardConfirmation = (): void => {
    fields.discardConfirmationHasDraft = showsPreview() || changesEnvelope()
    fields.showDiscardConfirmation = true
    track('ai_write_discard_confirmation_shown', {
      has_prompt: hasPrompt(),
      has_draft: fields.hasGeneratedContent || hasMark(AI_WRITE_PREVIEW_SELECTOR),
    })
  }

  const cancelDiscardConfirmation = (): void => {
    fields.showDiscardConfirmation = false
    void panel.focusPrompt()
  }

  return {
    handleStop,
    dropRunningTurn,
    handleAccept,
    handleDiscard,
    cancelDiscardConfirmation,
    markV2Undone: (interactionId: string): void => panel.setV2InteractionStatus(interactionId, 'undone'),

    handleEscapeKey(): void {
      if (fields.showDiscardConfirmation) cancelDiscardConfirmation()
      else if (fields.hasGeneratedContent || fields.isGenerating || hasMark(AI_WRITE_PREVIEW_SELECTOR))
        handleDiscard()
      else if (fields.chatHistory.length > 0) showDiscardConfirmation()
      else dismiss('escape')
    },

    /** Handles a press in the text outside the panel. */
    handleEditorBodyFocus(event: MouseEvent): void {
      const target = event.target instanceof Node ? event.target : null
      if (event.button !== 0 || isInsideAiWriteAnchor(target) || fields.isGenerating) return
      if (isInAnswer(target)) handleAccept()
      else if (hasMark(AI_WRITE_REPLACED_SELECTOR) || fields.chatHistory.length > 0 || changesEnvelope())
        showDiscardConfirmation()
      else if (showsPreview()) handleAccept()
      else {
        event.preventDefault()
        dismiss(target === editorElement ? 'editor_blank_click' : 'editor_click')
      }
    },

    /** Call it before a send. Synchronous, because the message is built right after it. */
    forceCommit(): boolean {
      const { isGenerating } = fields
      if (isGenerating) {
        dropRunningTurn()
        // Removes an earlier answer, which this turn was to change.
        preview.revert()
        session.discardPreview()
        emit('close')
      } else if (fields.hasGeneratedContent || fields.hasEnvelopeOnlyResult || showsPreview()) handleAccept()
      else if (fields.isReplacementMode && hasMark(AI_WRITE_REPLACED_SELECTOR)) handleDiscard()
      else emit('close')
      return isGenerating
    },

    /** Cleans up when the session has closed, no matter what closed it. */
    shutDown(): void {
      abortTurn()
      // Words that were dictated so far are part of the prompt.
      dictation.commit()
      const { prompt } = fields
      resetState()
      // When the panel opens again, it still contains what the user had typed.
      fields.prompt = prompt
      fields.suggestionsSequence++
      fields.dynamicSuggestions = []
      fields.isFetchingSuggestions = false
    },
  }
}

const isInAnswer = (node: Node | null): boolean =>
  Boolean(elementAt(node)?.closest(AI_WRITE_GENERATED_SELECTOR))
