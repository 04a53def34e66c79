// Asks for the server's counts again and again while something waits for them: a folder that is being marked as read,
// or a debt.

import type { RefreshOptions } from '../../sync/coalesced-refresh.ts'
import { UNREAD_DEBT_FOLLOW_UP_MS } from '../../sync/unread-corrections.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _anyFolderReadOpLive } from './folder-read.ts'

export const FOLDER_READ_CONFIRM_POLL_MS = 60_000

/** Refreshes the counts. Never fails: the badges keep their numbers until the next refresh. */
export const refreshCountsQuietly = async (
  mailbox: MailboxContext,
  options?: RefreshOptions,
): Promise<void> => {
  if (mailbox.userId === null) return
  await mailbox.unread.refresher
    .refresh(options)
    .catch(error => mailbox.log.debug('unread count refresh ended', { reason: error }))
}

/** Called when the server has accepted to mark a folder as read. Only its counts tell when that is done. */
export const followAcceptedFolderRead = (mailbox: MailboxContext): void => {
  void refreshCountsQuietly(mailbox, { force: true, fresh: true })
  _armFolderReadConfirmPoll(mailbox)
}

export const _armFolderReadConfirmPoll = (mailbox: MailboxContext): void => {
  const timer = mailbox.unread.folderReadPoll
  const isCurrent = captureSessionLease(mailbox)
  if (timer.isArmed || !isCurrent()) return
  const isAwaited = async () => (await _anyFolderReadOpLive(mailbox)) && isCurrent()
  const poll = async (): Promise<void> => {
    if (!(await isAwaited())) return
    await refreshCountsQuietly(mailbox)
    if (await isAwaited()) _armFolderReadConfirmPoll(mailbox)
  }
  timer.arm(FOLDER_READ_CONFIRM_POLL_MS, () => void poll())
}

/** Asks for counts while there are debts. Each count gives them a chance to retire before their fuse. */
export const _armUnreadDebtFollowUp = (mailbox: MailboxContext): void => {
  const timer = mailbox.unread.debtFollowUp
  const isCurrent = captureSessionLease(mailbox)
  const isAwaited = () => isCurrent() && mailbox.unreadCorrections.debtCount() > 0
  if (timer.isArmed || !isAwaited()) return
  const followUp = async (): Promise<void> => {
    if (!isAwaited()) return
    await refreshCountsQuietly(mailbox)
    if (isAwaited()) _armUnreadDebtFollowUp(mailbox)
  }
  timer.arm(UNREAD_DEBT_FOLLOW_UP_MS, () => void followUp())
}
