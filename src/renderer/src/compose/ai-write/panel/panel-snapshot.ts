// Saves the panel's state while the user reads another message, and restores it.

import type { AiWritePanelState } from '../panel-state.ts'
import type { ProposalPreview } from '../proposals/proposal-preview.ts'
import { findPreviewElement } from '../session/clean-body.ts'
import type { PanelContext } from './panel-context.ts'

export const createPanelSnapshot = (panel: PanelContext, preview: ProposalPreview) => {
  const { inputs, fields } = panel
  return {
    exportState(): AiWritePanelState {
      // Words that were dictated so far are part of the prompt.
      panel.dictation.commit()
      return structuredClone({
        prompt: fields.prompt,
        chatHistory: fields.chatHistory,
        clarifyQuestion: fields.clarifyQuestion,
        v2InteractionHistory: fields.v2InteractionHistory,
        v2Completion: fields.v2Completion,
        v2SuggestAgentHandoff: fields.v2SuggestAgentHandoff,
        v2SuggestedActions: fields.v2SuggestedActions,
        generatedMetadata: fields.generatedMetadata,
        hasGeneratedContent: fields.hasGeneratedContent,
        hasEnvelopeOnlyResult: fields.hasEnvelopeOnlyResult,
        isReplacementMode: fields.isReplacementMode,
        generatedContainerId: fields.generatedContentContainerId,
        originalContainerId: fields.originalContentContainerId,
        v2Preview: fields.v2Preview,
        v2PreviewContainers: fields.v2PreviewContainers,
      })
    },

    /** Restores the state. Of what was proposed, only what the message still shows counts. */
    importState(state: AiWritePanelState): void {
      const { generatedContainerId, originalContainerId, isReplacementMode, v2Preview, ...kept } =
        structuredClone(state)
      const isShown = (id: string | null): boolean => findPreviewElement(inputs.editorElement, id) !== null
      const v2PreviewContainers = kept.v2PreviewContainers.filter(
        ({ originalId, generatedId }) => isShown(originalId) && isShown(generatedId),
      )
      // A proposal that changes no text has shown nothing in the message.
      const isProposalWhole = v2PreviewContainers.length > 0 || kept.v2PreviewContainers.length === 0
      const isProposalLost = v2Preview !== null && !isProposalWhole
      const hasOriginal = isShown(originalContainerId)
      fields.abortController?.abort()
      panel.endTurn()
      Object.assign(fields, {
        ...kept,
        hasStartedStreaming: false,
        hasGeneratedContent: (kept.hasGeneratedContent && !isProposalLost) || isShown(generatedContainerId),
        generatedContentContainerId: isShown(generatedContainerId) ? generatedContainerId : null,
        originalContentContainerId: hasOriginal ? originalContainerId : null,
        isReplacementMode: isReplacementMode && hasOriginal,
        v2PreviewContainers,
        v2Preview: isProposalWhole ? v2Preview : null,
        v2DiffSimplified: isProposalWhole && v2Preview?.simplifiedDiff === true,
      } satisfies Partial<typeof fields>)
      if (v2PreviewContainers.length > 0) preview.moveAnchorAboveChanges()
      if (isProposalLost) panel.setV2InteractionStatus(v2Preview.interactionId, 'discarded')
      // A user who has not used the panel was writing in the message, and continues there.
      if (kept.prompt || kept.chatHistory.length > 0) void panel.focusPrompt()
    },
  }
}
