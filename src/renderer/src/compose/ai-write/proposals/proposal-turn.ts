// Runs a turn that is answered with a proposal: sends the draft with the user's prompt, and shows what comes back.

import { escapeHtml } from '#shared/mail/plain-html.ts'
import { messageOf } from '#shared/outside-values.ts'
import type {
  AiWriteProposalRequest,
  AiWriteRequest,
  DraftMutation,
  DraftOperation,
  EditorSnapshot,
  MutationRejection,
  SnapshotSegment,
} from '#shared/types/ai-write.ts'
import { removeEmbeddedPictures } from '../embedded-pictures.ts'
import type { PanelContext } from '../panel/panel-context.ts'
import { toolStatusKeys } from '../panel/stream-decoding.ts'
import type { AiWriteInteractionEntry, AiWriteTurnMetadata, AppliedDraft } from '../panel-state.ts'
import {
  type BuiltSnapshot,
  DESKTOP_CAPABILITIES,
  QUOTE_SEGMENT_ID,
  SIGNATURE_SEGMENT_ID,
  toRequestExtras,
} from './contract.ts'
import { describeEnvelope } from './describe-envelope.ts'
import { readProposal } from './proposal-events.ts'
import type { ProposalPreview } from './proposal-preview.ts'
import { readDraft } from './read-draft.ts'

/**
 * The result only tells how the turn ended. What there is to show lies in the panel's fields:
 * v2Rejections for a refusal, v2Completion for a completed turn, clarifyQuestion for a question
 * and v2Preview for a proposal.
 */
export type ProposalTurnResult =
  | 'aborted'
  /** The same prompt is asked again for a plain text, under a new request id. */
  | 'fallback'
  | 'rejected'
  /** There was nothing to change, and the answer says why. */
  | 'completed'
  | 'clarified'
  /** A proposal is shown. */
  | 'applied'

/**
 * The snapshot in base is the draft as it was sent. It goes into the history, while the proposal
 * itself is applied to a newer reading.
 */
type Turn = Readonly<{ reqId: string; request: AiWriteRequest; base: EditorSnapshot }>

const STAGES = new Set(['reading', 'retrieving', 'writing', 'checking'])

/**
 * What outlasts a turn is kept in panel.fields or by the preview, not in this closure.
 */
export const createProposalTurn = (panel: PanelContext, preview: ProposalPreview) => {
  const { inputs, fields, log, track } = panel

  const addTurn = (content: string, metadata: AiWriteTurnMetadata | null): void => {
    fields.chatHistory = [...fields.chatHistory, { type: 'assistant', content, metadata }]
  }

  const ask = (reqId: string, request: AiWriteRequest, built: BuiltSnapshot, signal: AbortSignal) => {
    const { snapshot, segments, selections, anchors } = built
    // Later spreads win, so the trimmed editor_segments replace any that come before them. With a
    // highlight the spread value is false, which adds nothing, and the untrimmed ones stay.
    const body: AiWriteProposalRequest = {
      ...request,
      ...toRequestExtras(built, {
        ...DESKTOP_CAPABILITIES,
        supports_agent_handoff: inputs.allowAgentHandoff === true,
        supports_suggested_actions: true,
      }),
      // The offsets of a highlight count in the whole body, which must then be sent complete.
      ...(!snapshot.highlight && { editor_segments: removeQuotedPictures(segments) }),
      user_selection_text: snapshot.highlight?.text ?? selections.map(({ text }) => text).join('\n'),
      chat_history: fields.v2InteractionHistory,
      attachment_sources: inputs.attachmentContextSources.map(source => ({ ...source })),
    }
    track('ai_write_v2_requested', {
      has_selection: Boolean(snapshot.highlight) || selections.length > 0,
      has_anchor: anchors.length > 0,
      history_turns: body.chat_history.length,
      has_quoted_history: hasQuote(snapshot.segments),
    })
    const showPreview = preview.createLivePreview(snapshot)
    return readProposal(reqId, body, signal, {
      onPreview: showPreview,
      onStatus({ stage, tools = [] }) {
        fields.hasStartedStreaming = true
        // A stage outside STAGES has no text of its own and shows nothing. Running tools take
        // precedence over the stage.
        const stageKeys = STAGES.has(stage) ? [`aiWrite.stage.${stage}`] : []
        fields.toolStatusKeysInFlight =
          tools.length > 0 ? toolStatusKeys({ phase: 'running', tools }) : stageKeys
        // Once the assistant goes looking for more, the beginning it has shown is taken away.
        if (stage === 'retrieving') showPreview(null)
      },
    })
  }

  // A refused turn is not remembered, so the next request's chat_history says nothing of it.
  const reject = (rejections: readonly MutationRejection[], origin: 'server' | 'client'): 'rejected' => {
    fields.v2Rejections = rejections
    track('ai_write_v2_rejected', { origin, codes: joinCodes(rejections) })
    return 'rejected'
  }

  // Adds the turn to the history that ask sends along with the next prompt, as two entries: the
  // prompt with the draft it was about, and the answer with its result.
  const remember = ({ reqId, request, base }: Turn, proposal: DraftMutation, applied: AppliedDraft): void => {
    const message = findNoChange(proposal)?.message
    const [kind, status] = message
      ? (['no_change', 'completed'] as const)
      : applied.clarification
        ? (['clarify', 'answered'] as const)
        : (['v2_proposal', 'previewed'] as const)
    const { subject, to, cc, bcc } = applied
    // The history goes out again with later prompts, so the pictures of the quote are left out of
    // both the old and the new body. The body is joined anew because the bodyHtml in base is
    // untrimmed.
    const segments = removeQuotedPictures(base.segments)
    const editor_at_request = { ...base, segments, bodyHtml: joinHtml(segments) }
    const body_html = joinHtml(removeQuotedPictures(applied.segments))
    // Empty strings are passed over as well, since the content is chosen with || and not with ??.
    const entries: readonly AiWriteInteractionEntry[] = [
      { role: 'user', content: request.user_prompt, metadata: { editor_at_request } },
      {
        role: 'assistant',
        content: message || applied.clarification || proposal.summary || 'Proposed draft changes.',
        metadata: {
          kind,
          status,
          proposal,
          interaction_id: reqId,
          result: { body_html, subject, to, cc, bcc },
        },
      },
    ]
    // A new array is assigned, because ask has put the previous one into a request body, which
    // must not grow afterwards.
    fields.v2InteractionHistory = [...fields.v2InteractionHistory, ...entries]
  }

  const propose = (reqId: string, mutation: DraftMutation, applied: AppliedDraft, live: EditorSnapshot) => {
    const { bodyHtml, subject, to, cc, bcc } = live
    const before = { bodyHtml, subject, to, cc, bcc }
    preview.show(applied, live, mutation.operations)
    // Object.assign alone would let a misspelt field through, so satisfies checks the names and
    // types.
    Object.assign(fields, {
      v2Preview: {
        interactionId: reqId,
        summary: mutation.summary,
        simplifiedDiff: fields.v2DiffSimplified,
        applied,
        before,
      },
      hasGeneratedContent: true,
      hasEnvelopeOnlyResult: false,
      generatedMetadata: null,
      clarifyQuestion: null,
    } satisfies Partial<typeof fields>)
    const { changed, strippedReEmissionBytes, segments } = applied
    // One proposal can add two turns here, one for the text and one for subject and recipients.
    // This chatHistory is not what ask sends; that is v2InteractionHistory.
    if (changed.body) addTurn(applied.bodyHtml, null)
    if (changed.subject || changed.recipients)
      addTurn(describeEnvelope(applied, before), { kind: 'v2_envelope' })
    // The same facts go to the log line and to the tracked event. A proposal that sets subject and
    // recipients has operations "set_subject+set_recipients".
    const facts = {
      operations: mutation.operations.map(({ type }) => type).join('+'),
      changed_body: changed.body,
      changed_subject: changed.subject,
      changed_recipients: changed.recipients,
      quote_protected: hasQuote(segments),
      signature_retained_on_body_replace: segments.some(isKeptSignature),
      stripped_reemission_bytes: strippedReEmissionBytes,
    }
    const line = Object.entries(facts).map(([name, value]) => `${name}:${value}`)
    log.info(`v2 applied ${line.join(' ')}`)
    track('ai_write_v2_mutation_applied', { duration_ms: Date.now() - fields.turnStartedAt, ...facts })
  }

  // Applies the answer to the draft as it is now and settles the turn. A no_change operation is
  // looked at first, then a question, and only what is left is shown as a proposal.
  const take = (turn: Turn, mutation: DraftMutation): ProposalTurnResult => {
    // What the user has done since is not in the request. A proposal that passes this check fits the present text.
    const { snapshot: live } = readDraft(panel, turn.request.text_before_cursor ?? null)
    const result = preview.apply(mutation, live)
    if (!result.ok) {
      const revisions = `base_revision:${mutation.base_revision} live_revision:${live.revision}`
      log.warn(`v2 rejected locally codes:${joinCodes(result.rejections)} ${revisions}`)
      return reject(result.rejections, 'client')
    }
    const applied = result.state
    const completion = findNoChange(mutation)
    // Set for each answer that passes the check, so null clears the suggestions of an earlier one.
    fields.v2SuggestedActions = mutation.suggested_actions ?? null
    // This comes before the branches, so that a question or a "nothing to change" is also known to
    // the next request.
    remember(turn, mutation, applied)
    // This branch and the next return without calling propose, so v2Preview is not overwritten by
    // an answer that proposes nothing.
    if (completion) {
      fields.v2Completion = completion.message
      fields.v2SuggestAgentHandoff = completion.suggest_agent_handoff === true
      fields.clarifyQuestion = null
      addTurn(completion.message, { kind: 'no_change' })
      return 'completed'
    }
    if (applied.clarification) {
      fields.clarifyQuestion = applied.clarification
      // The question is plain text put between tags, so it is escaped here, while clarifyQuestion
      // keeps it as it came.
      addTurn(`<clarify>${escapeHtml(applied.clarification)}</clarify>`, { kind: 'clarify' })
      track('ai_write_v2_clarify_received', { duration_ms: Date.now() - fields.turnStartedAt })
      void panel.focusPromptIfFree()
      return 'clarified'
    }
    propose(turn.reqId, mutation, applied, live)
    return 'applied'
  }

  // Only reports the reason. Asking again is left to whoever receives 'fallback'.
  const fallBack = (reason: string): 'fallback' => {
    log.warn(`v2 falling back to 1.x reason:${reason}`)
    track('ai_write_v2_fallback_v1', { reason })
    return 'fallback'
  }

  return async (reqId: string, request: AiWriteRequest, signal: AbortSignal): Promise<ProposalTurnResult> => {
    try {
      const built = readDraft(panel, request.text_before_cursor ?? null)
      const outcome = await ask(reqId, request, built, signal)
      // The signal is checked as well as the outcome, since a stop may come when the answer is
      // already complete. Nothing of a stopped turn may reach the history.
      if (signal.aborted || outcome.kind === 'aborted') return 'aborted'
      fields.toolStatusKeysInFlight = []
      if (outcome.kind === 'fallback') return fallBack(outcome.reason)
      if (outcome.kind === 'mutation') return take({ reqId, request, base: built.snapshot }, outcome.mutation)
      log.warn(`v2 rejected server-side codes:${joinCodes(outcome.rejections) || '-'}`)
      return reject(outcome.rejections, 'server')
    } catch (error) {
      // An error from reading the draft, from the request or from applying the answer ends here.
      // The preview is given up before the prompt is asked again for a text.
      inputs.session.discardPreview()
      preview.revert()
      return fallBack(messageOf(error))
    }
  }
}

/**
 * Leaves out pictures of the quote, in which nothing is changed. The user's own pictures stay, since a new text has to
 * include them.
 */
const removeQuotedPictures = <Segment extends SnapshotSegment>(segments: readonly Segment[]) =>
  segments.map(segment =>
    segment.id === QUOTE_SEGMENT_ID ? { ...segment, html: removeEmbeddedPictures(segment.html) } : segment,
  )

const joinHtml = (segments: readonly SnapshotSegment[]): string => segments.map(({ html }) => html).join('')

/**
 * Two rejections give "a+b" and an empty list gives an empty string, for which the server-side log
 * line writes a dash.
 */
const joinCodes = (rejections: readonly MutationRejection[]): string =>
  rejections.map(({ code }) => code).join('+')

const findNoChange = ({ operations }: DraftMutation) =>
  operations.find(
    (operation): operation is Extract<DraftOperation, { type: 'no_change' }> =>
      operation.type === 'no_change',
  )

/**
 * Goes by the protected flag and not by QUOTE_SEGMENT_ID, so one protected segment of whatever id
 * is enough.
 */
const hasQuote = (segments: EditorSnapshot['segments']): boolean =>
  segments.some(segment => segment.protected)

/**
 * Further signatures have the same id with a dash and a suffix. The dash is part of the test, so
 * that an id which merely begins with the same letters does not count.
 */
const isKeptSignature = ({ id, preserve_on_body_replace }: EditorSnapshot['segments'][number]): boolean =>
  preserve_on_body_replace === true &&
  (id === SIGNATURE_SEGMENT_ID || id.startsWith(`${SIGNATURE_SEGMENT_ID}-`))
