// Counts a folder's mail again now and then, because the database only keeps running counts.

import { isRecent } from '#main/foundation/clock.ts'
import { toLedgerKey } from '../../sync/unread-ledger/raw-unread.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitAccountEmails } from '../window-events.ts'
import type { Calibration } from './unread-state.ts'

const COUNTER_CALIBRATION_INTERVAL_MS = 10 * 60_000

export const _calibrateFolderCounters = async (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
  { force = false } = {},
): Promise<Calibration> => {
  const { storage, now } = mailbox
  const { calibratedAt, calibrationRuns } = mailbox.unread
  const account = mailbox.accounts.get(accountId)
  if (!storage || !account) return { drifted: false }
  const key = toLedgerKey({ accountId, folderId })
  const running = calibrationRuns.get(key)
  if (running) return running
  const lastAt = calibratedAt.get(key) ?? Number.NEGATIVE_INFINITY
  if (!force && isRecent(lastAt, now(), COUNTER_CALIBRATION_INTERVAL_MS)) return { drifted: false }

  const isSameSession = captureSessionLease(mailbox)
  const run = storage.calibrateFolderCounters(accountId, folderId)
  calibrationRuns.set(key, run)
  try {
    const result = await run
    if (calibrationRuns.get(key) === run) calibratedAt.set(key, now())
    if (result.drifted && isSameSession() && mailbox.accounts.get(accountId) === account)
      _emitAccountEmails(mailbox, accountId, folderId)
    return result
  } finally {
    if (calibrationRuns.get(key) === run) calibrationRuns.delete(key)
  }
}

export const _maybeCalibrateFolderCounters = (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
): void =>
  void _calibrateFolderCounters(mailbox, accountId, folderId).catch(error =>
    mailbox.log.warn('folder counter calibration failed', { accountId, folderId, reason: error }),
  )
