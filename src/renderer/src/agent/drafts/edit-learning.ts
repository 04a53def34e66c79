// Reports to the assistant how the user has changed the agent's text.

import { recordAiDraftEditFireAndForget } from '#renderer/compose/ai-draft-edits.ts'
import type { AcceptedAiDraft } from '#renderer/compose/composer-context.ts'
import { extractFirstRecipientName } from '#renderer/compose/reply-recipients.ts'
import type { AgentDraftParams, DraftCardContext } from './card-context.ts'

/** The texts before a save. */
type Before = Readonly<{ baseline: string | null; accepted: AcceptedAiDraft | null }>

export const createEditLearning = ({ quoteIntent, state, composer, log }: DraftCardContext) => ({
  recordCommittedAgentDraftEdit(params: AgentDraftParams, commit: 'save' | 'send', before?: Before): void {
    const held = composer.value?.peekAiDraftBaseline() ?? null
    const accepted = before ? before.accepted : held
    // A suggestion that was accepted during the save belongs to the next one.
    if (held && held === accepted) composer.value?.consumeAiDraftBaseline()
    const baseline = before ? before.baseline : (accepted?.aiHtml ?? state.agentDraftBaseline)
    state.agentDraftBaseline = commit === 'save' ? params.body : null
    if (!baseline) return
    const edit = {
      aiOriginalHtml: baseline,
      finalHtml: params.body,
      mode: quoteIntent?.mode ?? 'new',
      subject: params.subject,
      toCount: params.to.length,
      ccCount: params.cc?.length ?? 0,
      bccCount: params.bcc?.length ?? 0,
      firstRecipientName: extractFirstRecipientName(params.to),
    }
    recordAiDraftEditFireAndForget(edit, log, `AgentComposerHost.${commit}`)
  },
})
