// The draft in the user's mailbox in which the card keeps its text, so that it is found there too.

import { callMain } from '#renderer/core/bridge.ts'
import { clearDeleting, quiesceDeletes } from '#renderer/mail/draft-saves.ts'
import type { ReconciledAttachment } from '#shared/types/compose.ts'
import type { AgentDraftParams, DraftCardContext } from './card-context.ts'
import {
  beginFirstSave,
  digestText,
  readVedovudDraftBinding,
  type VedovudDraftBinding,
  writeVedovudDraftBinding,
} from './draft-binding.ts'
import { createVedovudDraftPersistence } from './draft-persistence.ts'

export const createRealDraft = (card: DraftCardContext<'writeBackFile'>) => {
  const { scope, state, composer, mail, actions } = card

  const adoptAttachments = (
    { accountId, attachments = [] }: AgentDraftParams,
    reconciled: readonly ReconciledAttachment[],
  ): void => {
    // The user may have gone on writing, or to another mailbox.
    if (composer.value?.snapshot().accountId !== accountId) return
    const saved = attachments.map(({ clientId = null, filename, size, contentId = null }) => ({
      clientId,
      filename,
      size,
      contentId,
    }))
    composer.value.applyReconciledAttachments(reconciled, saved)
  }

  const remove = async ({ accountId, messageId, draftId }: VedovudDraftBinding): Promise<void> => {
    if (!messageId) throw new Error('Saved draft has no message identity')
    await quiesceDeletes([messageId])
    try {
      await mail.deleteDraft({ accountId, emailId: messageId, draftId })
      writeVedovudDraftBinding(scope, null)
    } finally {
      clearDeleting(messageId)
    }
  }

  const draftPersistence = createVedovudDraftPersistence<AgentDraftParams>({
    async upsert(draft) {
      const { projectId, path } = scope
      const unansweredSave = draft.emailId ? undefined : beginFirstSave(scope, draft)
      const named = projectId && path ? { ...draft, fileKey: `${projectId}::${path}`, unansweredSave } : draft
      const result = await callMain(main => main.nativeAgent?.vedovudDraftUpsert(named))
      if (!result.success) throw new Error(result.error.message || 'Draft save failed')
      const { draftId, messageId, attachments } = result.data
      if (attachments) adoptAttachments(draft, attachments)
      return { draftId: draftId ?? null, messageId: messageId ?? null }
    },
    remove,
    async write(draft, binding) {
      const remember = (textDigest: string | undefined): void => {
        const complete = { ...binding, ...(textDigest && { textDigest }) }
        draftPersistence.restore(complete)
        writeVedovudDraftBinding(scope, complete)
      }
      // Until the file is written, it still has the earlier text.
      remember(readVedovudDraftBinding(scope)?.textDigest)
      await actions.writeBackFile(draft, { sent: false }, true)
      if (!state.superseded) remember(digestText(state.lastWrittenContent ?? ''))
    },
    platform: accountId => state.accounts.find(({ id }) => id === accountId)?.platform ?? '',
  })

  return { draftPersistence }
}
