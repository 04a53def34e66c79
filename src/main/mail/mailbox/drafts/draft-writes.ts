// Saving and discarding a draft. Both answer as soon as the cache and the queue have the change, also offline.

import { messageOf } from '#shared/outside-values.ts'
import type { ComposeEmailData, SavedDraft } from '#shared/types/compose.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { _resolveDraftsFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _requireOps } from '../require-ops.ts'
import { _runOnDraftChain } from './draft-chains.ts'

type Discard = Readonly<{ accountId: string; emailId: string; draftId?: string | null | undefined }>

export const upsertDraft = async (mailbox: MailboxContext, data: ComposeEmailData): Promise<SavedDraft> => {
  const lease = captureAccountCacheLease(mailbox, data.accountId)
  const queue = _requireOps(mailbox)
  const save = async (isOvertaken: () => boolean): Promise<SavedDraft> => {
    assertLease(lease)
    const { emailId } = await queue.queueDraftUpsert(data, isOvertaken)
    return { emailId, draftId: data.draftId ?? null }
  }
  const key = data.emailId || `__first_create__:${data.accountId}`
  return _runOnDraftChain(mailbox, key, save, { kind: 'write', data })
}

export const deleteDraftViaOps = (mailbox: MailboxContext, discard: Discard): Promise<void> => {
  const lease = captureAccountCacheLease(mailbox, discard.accountId)
  const run = async (): Promise<void> => {
    assertLease(lease)
    await _deleteDraftViaOpsCore(mailbox, discard)
  }
  return _runOnDraftChain(mailbox, discard.emailId, run, { kind: 'discard' })
}

/** For a step that is on the draft's chain already. */
export const _deleteDraftViaOpsCore = async (
  mailbox: MailboxContext,
  { accountId, emailId, draftId }: Discard,
): Promise<void> => {
  if (!emailId) return
  const queue = _requireOps(mailbox)
  const serverDraftId = draftId || (await readCachedDraftId(mailbox, queue.resolveEmailId(emailId)))
  await queue.deleteDraft(accountId, emailId, serverDraftId, _resolveDraftsFolderId(mailbox, accountId))
}

/** The dispatch asks again, so a failed read costs nothing. */
const readCachedDraftId = async ({ cache, log }: MailboxContext, emailId: string): Promise<string | null> => {
  try {
    return (await cache?.getEmail(emailId))?.draftId ?? null
  } catch (error) {
    log.debug(`reading the draft id failed email_id:${emailId} reason:${messageOf(error)}`)
    return null
  }
}
