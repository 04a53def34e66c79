// Runs the turns: one prompt of the user and its answer each. At most one runs at a time.

import { localizedFailure } from '#renderer/core/failure-text.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { AiShortcut, AiWriteRequest } from '#shared/types/ai-write.ts'
import type { ProposalPreview } from '../proposals/proposal-preview.ts'
import { createProposalTurn } from '../proposals/proposal-turn.ts'
import { createArrivingAnswer } from './arriving-answer.ts'
import type { PanelContext } from './panel-context.ts'
import { buildRequestData } from './request-body.ts'
import { createAiWriteToolStatusDecoder, toolStatusKeys } from './stream-decoding.ts'
import { readTurn } from './turn-events.ts'
import { type AiWriteFeature, type AiWriteOutcome, aiWriteV1Outcome } from './turn-funnel.ts'

/**
 * Each name is also part of a message key: "shorter" sends the text of
 * "aiWrite.quickAction.shorterPrompt". A new name needs such a message.
 */
export const QUICK_ACTIONS = ['shorter', 'moreFormal'] as const

/** Whether the server offers no assistant to this account. Sending the prompt again would then not help. */
const isRefused = (error: unknown): boolean => /^HTTP 403\b/.test(messageOf(error))

/**
 * The returned methods all end in startGeneration, which records the turn in the shared fields,
 * lets run choose between a proposal and a text, and cleans up by the outcome.
 */
export const createTurns = (panel: PanelContext, preview: ProposalPreview) => {
  const { inputs, emit, fields, funnel, track, dictation } = panel
  const { t } = i18n.global
  const runProposalTurn = createProposalTurn(panel, preview)

  const writeText = async (
    reqId: string,
    body: AiWriteRequest,
    abort: AbortController,
  ): Promise<AiWriteOutcome> => {
    const answer = createArrivingAnswer(panel, abort)
    panel.followText(answer)
    // Each status replaces the keys of the one before, and a phase other than "running" empties
    // them.
    const decoder = createAiWriteToolStatusDecoder(status => {
      fields.toolStatusKeysInFlight = toolStatusKeys(status)
    })
    try {
      // Leaving this loop early, for instance because take throws, cancels the stream and with it
      // the request.
      for await (const piece of readTurn({ reqId, body }, abort.signal)) {
        fields.hasStartedStreaming = true
        answer.take(decoder.push(piece))
      }
      // The decoder may still hold characters that looked like the start of a remark. They must
      // reach the answer before it is finished, or its end would be missing.
      answer.take(decoder.finish())
      const terminal = answer.finish()
      if (terminal === 'empty') fields.failure = t('aiWrite.empty')
      return aiWriteV1Outcome(terminal)
    } catch (error) {
      // A stop also arrives here as an error, since aborting makes the stream fail. The signal
      // tells the two apart, so a stop shows no failure.
      if (abort.signal.aborted) return aiWriteV1Outcome('aborted')
      answer.remove()
      fields.failure = localizedFailure(
        messageOf(error),
        t(isRefused(error) ? 'aiWrite.refused' : 'aiWrite.failed'),
        '[AiWrite] turn',
        'stream_error',
      )
      return aiWriteV1Outcome('error')
    }
  }

  /** Asks for changes of the draft, and for a text if there are none to be had. */
  const run = async (
    reqId: string,
    request: AiWriteRequest,
    abort: AbortController,
  ): Promise<AiWriteOutcome> => {
    // A proposal ignores a text that waits to be accepted, so that text is written again.
    if (!panel.isV2Pipeline() || panel.findGenerated()) return writeText(reqId, request, abort)
    const result = await runProposalTurn(reqId, request, abort.signal)
    if (result === 'aborted') return aiWriteV1Outcome('aborted')
    if (result === 'rejected') {
      // One outdated rejection among several is enough for this message. The list was emptied when
      // the turn began, so older rejections do not count.
      const isOutdated = fields.v2Rejections.some(({ code }) => code === 'stale_revision')
      fields.failure = t(isOutdated ? 'aiWrite.v2.textChanged' : 'aiWrite.v2.doesNotFit')
      fields.v2RetryPrompt = request.user_prompt
      return aiWriteV1Outcome('error')
    }
    if (result !== 'fallback') return { ok: true }
    // The server still knows the first id, so the text needs another one.
    fields.currentReqId = crypto.randomUUID()
    // The funnel keeps counting under the first id, which startGeneration holds, so the proposal
    // and the text that replaces it are one turn.
    return writeText(fields.currentReqId, request, abort)
  }

  // Gives the prompt back only to the session it was sent from, and only while no turn runs. It
  // has to come after endTurn, because a turn still marked as generating would block it.
  const restorePromptIfUnanswered = (epoch: number): void => {
    if (epoch !== fields.sessionEpoch || !inputs.session.isOpen || fields.isGenerating) return
    if (panel.restorePrompt()) void panel.focusPromptIfFree()
  }

  const startGeneration = async (
    prompt: string,
    feature: AiWriteFeature = 'ai_draft_generate',
  ): Promise<void> => {
    if (fields.isGenerating || !prompt.trim()) return
    // This history does not hold the new prompt yet, so the request gets the two apart. With two
    // earlier turns, the request is built from two and the fields then hold three.
    const { sessionEpoch: epoch, chatHistory } = fields
    preview.hideWaitingProposal()
    const request = buildRequestData(panel, prompt, chatHistory)
    const { subject, to, cc, bcc } = inputs.emailContext
    // The controller also serves as the mark of this turn: comparing it later shows whether
    // another turn has taken over.
    const [reqId, abortController] = [crypto.randomUUID(), new AbortController()]
    // Nothing is awaited between the check of isGenerating and this step, so two quick clicks
    // cannot both start a turn.
    Object.assign(fields, {
      chatHistory: [...chatHistory, { type: 'user', content: prompt }],
      isGenerating: true,
      hasStartedStreaming: false,
      failure: null,
      v2Rejections: [],
      v2RetryPrompt: null,
      v2Completion: null,
      v2SuggestAgentHandoff: false,
      v2SuggestedActions: null,
      currentReqId: reqId,
      abortController,
      envelopeBefore: { subject, to, cc, bcc },
      turnStartedAt: Date.now(),
    } satisfies Partial<typeof fields>)
    funnel.open(reqId, feature)
    emit('generation-start')
    void panel.focusPrompt()

    const outcome = await run(reqId, request, abortController)
    funnel.close(reqId, outcome)
    // After a stop, the next turn may be running already.
    if (fields.abortController === abortController) {
      panel.endTurn()
      preview.restoreWaitingProposal()
    }
    // This stands outside the check above, as a stopped turn also gives its prompt back if no
    // other has begun.
    if (!outcome.ok) restorePromptIfUnanswered(epoch)
  }

  return {
    startGeneration,

    // The dictation is committed before the prompt is read, so whatever it writes there is sent
    // too.
    async submitPrompt(): Promise<void> {
      if (fields.isGenerating) return
      dictation.commit()
      const { prompt } = fields
      fields.prompt = ''
      await startGeneration(prompt)
    },

    /** Sends a prompt again whose proposal was refused. */
    async regenerate(): Promise<void> {
      const prompt = fields.v2RetryPrompt
      if (fields.isGenerating) return
      if (!prompt) {
        void panel.focusPrompt()
        return
      }
      // After a refusal the field may hold the same prompt again, which is now being sent.
      // Anything else the user has typed there stays.
      if (fields.prompt.trim() === prompt.trim()) fields.prompt = ''
      // The retry counts for the feature of the turn opened last, so a refused reply suggestion is
      // not counted as a draft.
      await startGeneration(prompt, funnel.lastFeature)
    },

    // The index is 0 for the first suggestion and -1 for one that is no longer in the list.
    async handleSuggestedPromptClick(suggestion: string): Promise<void> {
      if (fields.isGenerating || !suggestion) return
      track('ai_write_suggestion_clicked', {
        suggestion_index: fields.dynamicSuggestions.indexOf(suggestion),
      })
      fields.prompt = ''
      await startGeneration(suggestion, 'ai_reply_suggestions')
    },

    // The prefix keeps shortcuts apart from quick actions, which share the field: id 7 becomes
    // "shortcut-7".
    async handleUserShortcut({ id, instruction }: AiShortcut): Promise<void> {
      if (fields.isGenerating) return
      fields.activeQuickAction = `shortcut-${id}`
      fields.showShortcutsDropdown = false
      track('ai_write_user_shortcut_clicked', { shortcut_id: id })
      await startGeneration(instruction)
    },

    async handleQuickAction(action: (typeof QUICK_ACTIONS)[number]): Promise<void> {
      if (fields.isGenerating) return
      fields.activeQuickAction = action
      track('ai_write_quick_action_clicked', { action })
      await startGeneration(t(`aiWrite.quickAction.${action}Prompt`))
    },
  }
}
