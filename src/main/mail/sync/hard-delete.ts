// Deletes a message for good, and tells the other services through their hooks what the sync engine has removed or
// written.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { _log } from './sync-events.ts'
import type { SyncContext } from './sync-types.ts'
import { _isStorageValid } from './write-guards.ts'

/**
 * Deletes a message, but spares a draft whose save is queued, and with `lastFolderId` a message that has come to another
 * folder meanwhile. Only a failure of the deletion itself reaches the caller.
 */
export const _hardDeleteEmail = async (
  sync: SyncContext,
  emailId: string,
  accountId: string | null,
  lastFolderId?: string,
): Promise<void> => {
  const isCurrent = accountId ? sync.cache.captureAccountLease(accountId) : () => _isStorageValid(sync)
  const which = { emailId, accountId }
  if (!isCurrent()) return
  if (await hasQueuedDraftSave(sync, emailId)) {
    _log(sync, 'info', 'hardDelete skipped — draft-upsert in queue', which)
    return
  }
  if (!isCurrent()) return
  if (await sync.storage.keepForChange(emailId)) {
    _log(sync, 'info', 'hardDelete skipped — a change waits for the message under its new id', which)
    return
  }
  if (!isCurrent()) return
  const draft = await readGmailDraft(sync, emailId, accountId)
  if (!isCurrent()) return
  const removedCount =
    accountId && lastFolderId
      ? await sync.storage.deleteEmailWithFolder(emailId, accountId, lastFolderId)
      : await sync.storage.deleteEmail(emailId)
  if (!isCurrent()) return
  if (removedCount === null) {
    _log(sync, 'info', 'hardDelete skipped — the message has come to another folder', which)
    return
  }

  callHook(sync, `R2 onEmailHardDeleted threw email_id:${emailId}`, () =>
    sync.hooks.onEmailHardDeleted?.(emailId, accountId),
  )
  // Without a deleted row the windows are not told: a draft that has just taken its next id is still on the screen.
  if (removedCount === 0) {
    _log(sync, 'info', 'hardDelete removed no row — notify suppressed', which)
    return
  }
  callHook(sync, `onEmailRemovedNotify threw email_id:${emailId}`, () =>
    sync.hooks.onEmailRemovedNotify?.(emailId, accountId, draft),
  )
}

/** Reads the draft whose message is deleted. Gmail deletes that message also when the draft lives on as another one. */
const readGmailDraft = async (
  sync: SyncContext,
  emailId: string,
  accountId: string | null,
): Promise<EmailRow | null> => {
  if (providerKindFromAccountId(accountId) !== 'gmail') return null
  const email = await sync.storage.getEmail(emailId)
  return email?.isDraft && email.draftId ? email : null
}

/** Tells the windows that a message has left the folder and still lies in another. Never fails. */
export const notifyUnmappedFromFolder = (
  sync: SyncContext,
  emailId: string,
  accountId: string,
  folderId: string,
): void =>
  callHook(sync, `notifyUnmappedFromFolder threw email_id:${emailId} folder_id:${folderId}`, () =>
    sync.hooks.onEmailUnmappedNotify?.(emailId, accountId, folderId),
  )

/**
 * Must be called after every write of mail, which may have brought the sent copy that a send waits for. Never fails.
 */
export const _sweepSendConfirms = async (sync: SyncContext): Promise<void> => {
  if (!sync.hooks.onSendConfirmCandidates) return
  const failure = 'send-confirm sweep failed'
  try {
    const candidates = await sync.storage.listSendConfirmCandidates()
    if (candidates.length > 0) callHook(sync, failure, () => sync.hooks.onSendConfirmCandidates?.(candidates))
  } catch (error) {
    warnOfFailure(sync, failure, error)
  }
}

/** Calls a hook without waiting for it: the hook may itself wait for an update of the folder that has called it. */
export const callHook = (sync: SyncContext, failure: string, call: () => unknown): void => {
  Promise.try(call).catch(error => warnOfFailure(sync, failure, error))
}

export const warnOfFailure = (sync: SyncContext, failure: string, error: unknown): void =>
  _log(sync, 'warn', failure, { msg: error })

const hasQueuedDraftSave = (sync: SyncContext, emailId: string): Promise<boolean> =>
  sync.storage.hasQueuedDraftUpsert(emailId).catch(error => {
    warnOfFailure(sync, `hasQueuedDraftUpsert probe threw email_id:${emailId}`, error)
    return false
  })
