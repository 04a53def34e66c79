// Saves and discards drafts. Both resolve as soon as the cache and the queue have the change, also offline.

import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import type { ComposeEmailData, SavedDraft } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { DraftTurn } from '../../ops/sending/draft-turns.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { _resolveDraftsFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _requireOps } from '../require-ops.ts'
import { _runOnDraftChain } from './draft-requests.ts'

type Discard = Readonly<{
  accountId: string
  emailId: string
  draftId?: string | null | undefined
  isReplaced?: boolean
}>

export const upsertDraft = async (mailbox: MailboxContext, data: ComposeEmailData): Promise<SavedDraft> => {
  const lease = captureAccountCacheLease(mailbox, data.accountId)
  const queue = _requireOps(mailbox)
  const save = async (turn: DraftTurn | null): Promise<SavedDraft> => {
    assertLease(lease)
    const { emailId } = await queue.queueDraftUpsert(data, turn)
    return { emailId, draftId: data.draftId ?? null }
  }
  const key = data.emailId || `__first_create__:${data.accountId}`
  return _runOnDraftChain(mailbox, key, save, { kind: 'write', data })
}

export const deleteDraftViaOps = (mailbox: MailboxContext, discard: Discard): Promise<void> => {
  const lease = captureAccountCacheLease(mailbox, discard.accountId)
  const run = async (turn: DraftTurn | null): Promise<void> => {
    assertLease(lease)
    await _deleteDraftViaOpsCore(mailbox, discard, turn)
  }
  return _runOnDraftChain(mailbox, discard.emailId, run, { kind: 'discard' })
}

/** Must be called within the turn of the draft that the caller holds. */
export const _deleteDraftViaOpsCore = async (
  mailbox: MailboxContext,
  { accountId, emailId, draftId, isReplaced }: Discard,
  turn: DraftTurn | null,
): Promise<void> => {
  if (!emailId) return
  const queue = _requireOps(mailbox)
  const cached = await readCachedDraft(mailbox, queue.resolveEmailId(emailId))
  // Outlook's Sent copy can keep the draft's id, and a deletion behind the send would hit that copy.
  if (isOutlookAccountId(accountId) && cached && (cached.draftState === 'sending' || !cached.isDraft))
    return mailbox.log.info('deleteDraft skipped reason:sent', { emailId: cached.id })
  const serverDraftId = draftId || cached?.draftId || null
  const folderId = _resolveDraftsFolderId(mailbox, accountId)
  await queue.deleteDraft(accountId, emailId, serverDraftId, folderId, { silentSuccess: isReplaced }, turn)
}

/** Returns null after a failed read, which does no harm: the dispatch asks again. */
const readCachedDraft = async ({ cache, log }: MailboxContext, emailId: string): Promise<EmailRow | null> => {
  try {
    return (await cache?.getEmail(emailId)) ?? null
  } catch (error) {
    log.debug('reading the draft id failed', { emailId, reason: error })
    return null
  }
}
