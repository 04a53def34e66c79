/*
 * Collects the inbox of each registered account, lets `healIfDisabled` decide and move the
 * conversations, and then tells the windows to reload.
 */
import { healIfDisabled } from '#shared/mail/snooze.ts'
import { findFolderIdByKey } from '../folder-lookups.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitAccountEmails } from '../window-events.ts'

/** With snooze switched off, puts the snoozed conversations back into their inboxes. Returns their number, never fails. */
export const healSnoozeIfDisabled = async (mailbox: MailboxContext): Promise<number> => {
  const { storage, accounts, log } = mailbox
  if (!storage || accounts.size === 0) return 0
  const isSameSession = captureSessionLease(mailbox)
  const inboxes = [...accounts.keys()].map(accountId => ({
    accountId,
    inboxFolderId: findFolderIdByKey(mailbox, accountId, 'inbox'),
  }))
  try {
    const healed = await healIfDisabled(storage, inboxes)
    // The count covers all accounts together, so each one is announced. After a session change the
    // windows show another mailbox and are told nothing.
    if (healed > 0 && isSameSession())
      for (const { accountId } of inboxes) _emitAccountEmails(mailbox, accountId, null)
    return healed
  } catch (error) {
    log.warn('snooze heal failed', { reason: error })
    return 0
  }
}
