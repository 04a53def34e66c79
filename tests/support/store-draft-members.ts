// The members of the small cache bridge for drafts and sends.

import type { SqliteStorageProxy } from '#main/mail/database/store-proxies.ts'
import type { OpsCacheBridge } from '#main/mail/ops/cache-bridge.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'

/**
 * Writes draft rows straight to the mail store and clears them away once their message is sent. A
 * local edit and the restoring of a failed send share one row writer, which looks up the stored
 * server draft when the caller names none. The rekeying members are one function under two names,
 * and so are the two that finish a send. The state between these, such as the pending content and
 * the sending marks, lives in the store, so nothing is kept here between calls.
 */
export const storeDraftMembers = (
  storage: SqliteStorageProxy,
  draftsFolderOf: (accountId: string) => string,
): Partial<OpsCacheBridge> => {
  const readServerDraftId = async (emailId: string) => (await storage.getEmail(emailId))?.draftId ?? null
  const writeRow = async (
    { accountId, to, subject, body }: ComposeEmailData,
    id: string,
    draftId?: string | null,
  ) => {
    const row = { id, accountId, to, subject, htmlBody: body, hasFullBody: true, isDraft: true }
    // A null `draftId` counts as not given: the ID already in the row is then written back, so an
    // edit keeps its link to the server's draft.
    await storage.setEmail(
      { ...row, date: new Date().toISOString(), draftId: draftId ?? (await readServerDraftId(id)) },
      [draftsFolderOf(accountId)],
      { bypassPendingGuard: true },
    )
  }
  const rekey = async (oldId: string, newId: string, _accountId: string, draftId: string) =>
    void (await storage.confirmDraftUpsert(oldId, newId, draftId))
  const removeSentDraft = async ({ emailId }: ComposeEmailData) => {
    // A message without a row of its own has no `emailId`, and there is nothing to delete.
    if (emailId) await storage.deleteEmail(emailId)
  }

  return {
    readServerDraftId,
    async isSendConfirmed(emailId) {
      const row = await storage.getEmail(emailId)
      // A missing row counts as not confirmed.
      return Boolean(row && !row.isDraft && !row.draftState)
    },
    async applyLocalDraftWrite(data, emailId, draftId) {
      await writeRow(data, emailId, draftId)
      await storage.setPendingDraft(emailId, data.accountId, data)
    },
    async restoreDraftContentFromSend(data, emailId, enqueuedAt) {
      const editedAt = Date.parse((await storage.getEmail(emailId))?.date ?? '')
      // The row stays only if it was edited after the send was queued: with `enqueuedAt` 1000, a
      // row dated 1500 is kept and one dated 1000 is overwritten. The negated test also writes
      // when the date is unreadable, since each comparison with NaN is false.
      if (!(editedAt > enqueuedAt)) await writeRow(data, emailId, data.draftId)
    },
    applyDraftUpsertResult: rekey,
    rekeyDraftRowForSend: rekey,
    markDraftSyncFailed: emailId => storage.markPendingDraftFailed(emailId, new Date().toISOString()),
    setDraftState: (emailId, _accountId, state) => storage.setEmailDraftState(emailId, state),
    async markSendingIfEligible(emailId) {
      await storage.markEmailSending(emailId, new Date().toISOString())
      // The answer says only whether the row still exists after the marking.
      return Boolean(await storage.getEmail(emailId))
    },
    clearSendingMark: async emailId => void (await storage.clearEmailSending(emailId)),
    clearSendFailedMark: async emailId => void (await storage.clearEmailSendFailed(emailId)),
    completeSendSuccess: removeSentDraft,
    completeGroupReplySuccess: removeSentDraft,
  }
}
