// Collects everything that is needed to save or send the draft in the composer.

import type { AgentDraftParams, DraftCardContext } from './card-context.ts'
import type { createRealDraft } from './real-draft.ts'

export const createDraftParams = ({
  parsed,
  state,
  composer,
  actions,
}: DraftCardContext<typeof createRealDraft>) => ({
  /**
   * Reads the draft from the composer. Returns null without a composer, or when the account no longer exists. With
   * `commitAi`, it first accepts the assistant's suggestion, and returns null when the message has to wait.
   */
  buildParams(commitAi = false): AgentDraftParams | null {
    if (commitAi && !composer.value?.commitForSend()) return null
    const snapshot = composer.value?.snapshot()
    const account = state.accounts.find(({ id }) => id === snapshot?.accountId)
    if (!snapshot || !account) return null
    const { fromAddress = null, to, cc, bcc, openNames, subject, body, attachments } = snapshot
    const replyToMessageId = parsed?.replyToMessageId ?? null
    const identity = actions.draftPersistence.identity()
    const ownIdentity = identity?.accountId === account.id ? identity : null
    return {
      email: account.email,
      fromAddress,
      to,
      cc,
      bcc,
      openNames,
      subject,
      body,
      contentType: 'html',
      replyToMessageId,
      forwardFromMessageId: replyToMessageId ? null : (parsed?.forwardFromMessageId ?? null),
      includeOriginal: state.serverQuoteFallback,
      draftId: ownIdentity?.draftId ?? null,
      emailId: ownIdentity?.messageId ?? null,
      // Other files are still uploading or have failed, so a server could not read them.
      ...(attachments && {
        attachments: attachments.filter(({ status }) => !status || status === 'uploaded'),
      }),
      accountId: account.id,
    }
  },
})
