import type { AgentDraftParams, DraftCardContext } from './card-context.ts'
import type { createRealDraft } from './real-draft.ts'

export const createDraftParams = ({
  parsed,
  state,
  composer,
  actions,
}: DraftCardContext<typeof createRealDraft>) => ({
  /**
   * None without a composer, or when its mailbox is gone. `commitAi` first accepts what the assistant shows, and answers none
   * when the message has to wait.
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
      // One that is still on its way, or has failed, has no bytes that a server could read.
      ...(attachments && {
        attachments: attachments.filter(({ status }) => !status || status === 'uploaded'),
      }),
      accountId: account.id,
    }
  },
})
