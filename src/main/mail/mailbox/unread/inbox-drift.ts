// Notices an Outlook inbox whose cache keeps showing more unread mail than the server has. Less is no fault, because
// the cache is then only incomplete.

import { isRecent } from '#main/foundation/clock.ts'
import { toLedgerKey } from '../../sync/unread-ledger/raw-unread.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _calibrateFolderCounters } from './calibration.ts'
import { reconcileNewestSegment } from './reconcile-newest.ts'

const UNREAD_DRIFT_MIN_OBSERVATION_INTERVAL_MS = 5 * 60_000
const OBSERVATIONS_TO_RECONCILE = 2

/** Compares the inbox with the server's count. Never fails. */
export const _checkOutlookUnreadDrift = async (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
  serverUnread: number,
  generation: number,
): Promise<void> => {
  const { storage, reconcileService, log, now } = mailbox
  const { driftStreaks } = mailbox.unread
  const account = mailbox.accounts.get(accountId)
  if (!storage || !reconcileService || !account) return
  const key = toLedgerKey({ accountId, folderId })
  const where = { accountId, folderId }
  // Closing the mailbox raises the generation too.
  const isCurrent = () =>
    mailbox.unreadCountRefreshGeneration === generation && mailbox.accounts.get(accountId) === account

  /** Returns null when the check is over. */
  const countIfTooMany = async (): Promise<number | null> => {
    const cached = await storage.countUnreadInFolder(accountId, folderId)
    if (!isCurrent()) return null
    if (cached > serverUnread) return cached
    driftStreaks.delete(key)
    return null
  }

  try {
    if ((await countIfTooMany()) === null) return
    const last = driftStreaks.get(key)
    const previous = last?.serverUnread === serverUnread ? last : undefined
    if (previous?.triggered) return
    if (previous && isRecent(previous.observedAt, now(), UNREAD_DRIFT_MIN_OBSERVATION_INTERVAL_MS)) return

    await _calibrateFolderCounters(mailbox, accountId, folderId, { force: true })
    const cached = isCurrent() ? await countIfTooMany() : null
    if (cached === null) return
    const streak = (previous?.streak ?? 0) + 1
    const triggered = streak >= OBSERVATIONS_TO_RECONCILE
    driftStreaks.set(key, { serverUnread, streak, observedAt: now(), triggered })
    if (!triggered) return
    log.info('unread drift trigger', { ...where, cache: cached, server: serverUnread, streak, segmentIdx: 0 })
    reconcileNewestSegment(mailbox, accountId, folderId)
  } catch (error) {
    if (!isCurrent()) return
    driftStreaks.delete(key)
    log.warn('unread drift check failed', { ...where, reason: error })
  }
}
