// Writes an accepted proposal into the message.

import type { PanelContext } from '../panel/panel-context.ts'
import type { ProposalPreview } from './proposal-preview.ts'

/** Creates the function that accepts the proposal. It does nothing when none waits. `resetState` empties the panel. */
export const createProposalAccept = (
  { inputs, emit, fields, track, setV2InteractionStatus }: PanelContext,
  preview: ProposalPreview,
  resetState: () => void,
): (() => void) => {
  return () => {
    const proposal = fields.v2Preview
    if (!proposal) return
    const { interactionId, summary, applied, before } = proposal
    const { changed, subject, to, cc, bcc } = applied
    setV2InteractionStatus(interactionId, 'accepted')
    // The body as the user has it now, which may be more than the proposal knew.
    const undo = { ...before, bodyHtml: inputs.session.serializeBody() }
    if (changed.body) preview.writeIntoBody(applied)
    track('ai_write_v2_accepted', {
      changed_body: changed.body,
      changed_subject: changed.subject,
      changed_recipients: changed.recipients,
    })
    // Comes before the reset, which discards any proposal that still waits.
    fields.v2Preview = null
    resetState()
    emit('accept', {
      content: null,
      metadata: null,
      aiHtml: changed.body ? applied.bodyHtml : null,
      v2: { interactionId, summary, changed, subject, to, cc, bcc, undo },
    })
    emit('close')
  }
}
