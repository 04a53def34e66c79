// Turns a message into a draft again when nothing has been heard of it for long. Until then it is marked as being sent,
// and shows in no list.

import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { isAccountAuthBlocked } from '#main/mail-api/direct/auth-failure-gate.ts'
import { isOutlookAccountId, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { SYSTEM_TIMERS } from '../../sync/live/scheduled-task.ts'
import { _resolveSentItemsFolderId } from '../folder-lookups.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitAccountEmails, _emitOutboxFolder } from '../window-events.ts'
import { inspectStoredReports } from './bounces.ts'
import { _handleSendConfirmCandidates, measureSendingMs } from './send-confirmation.ts'

const _SEND_GIVE_UP_MS = 10 * 60_000
const _SEND_SWEEP_INTERVAL_MS = 60_000

/** Must be called once for each opening. The sweep stops when the mailbox begins to close. */
export const _startSendTimeoutSweep = (mailbox: MailboxContext): void => {
  const { closing, log, schedulerTimers: timers = SYSTEM_TIMERS } = mailbox
  const sweep = () =>
    void _sweepSendTimeouts(mailbox).catch(error => log.warn('send timeout sweep failed', { reason: error }))
  const timer = timers.setInterval(sweep, _SEND_SWEEP_INTERVAL_MS)
  closing.signal.addEventListener('abort', () => timers.clearInterval(timer))
}

export const _sweepSendTimeouts = async (mailbox: MailboxContext): Promise<void> => {
  const { storage, opsService, log } = mailbox
  const isSameSession = captureSessionLease(mailbox)
  const marked = (await storage?.listSendingEmails(null)) ?? []
  if (!storage || marked.length === 0) return
  const nowMs = mailbox.now()
  // The system's clock was set back since the message was marked, and would have to catch up first.
  for (const { id, sendingSince } of marked)
    if (Date.parse(sendingSince ?? '') > nowMs)
      await storage.renewEmailSending(id, new Date(nowMs).toISOString())
  const waitingSends = ((await opsService?.listOutbox()) ?? []).filter(
    ({ opType, status }) => opType === 'send' && (status === 'queued' || status === 'running'),
  )

  const overdue = marked
    .map(({ id, accountId, sendingSince }) => {
      const ageMs = measureSendingMs(mailbox, sendingSince) ?? _SEND_GIVE_UP_MS
      return { id, accountId, ageMs }
    })
    .filter(({ ageMs }) => ageMs >= _SEND_GIVE_UP_MS)
    .filter(({ id, accountId }) =>
      waitingSends.every(send => send.emailId !== id || send.accountId !== accountId),
    )
  const unanswered = await findAccountsOutOfReach(mailbox, new Set(overdue.map(({ accountId }) => accountId)))
  if (overdue.length > 0)
    await _handleSendConfirmCandidates(mailbox, await storage.listSendConfirmCandidates())
  for (const { id, accountId, ageMs } of overdue.filter(send => !unanswered.has(send.accountId)))
    await inspectStoredReports(mailbox, { id, accountId, sinceMs: nowMs - ageMs }).catch(error =>
      log.warn('NDR inspection failed', { reason: error }),
    )

  const changedAccountIds = new Set<string>()
  for (const { id, accountId, ageMs } of overdue) {
    if (unanswered.has(accountId)) continue
    // A queue that has stopped lists nothing.
    if (!isSameSession()) return
    if (!(await storage.clearEmailSending(id))) continue
    log.warn('send confirm timed out — mark cleared', { emailId: id, ageMs })
    const provider = providerKindFromAccountId(accountId) === 'gmail' ? 'google' : 'outlook'
    trackEvent('mail_send_confirm_timeout', { provider, age_ms: ageMs })
    changedAccountIds.add(accountId)
  }
  for (const accountId of changedAccountIds) {
    _emitAccountEmails(mailbox, accountId, null)
    _emitOutboxFolder(mailbox, accountId)
  }
}

/**
 * Finds the accounts whose Sent folder cannot be read now. Outlook's copy may have arrived while the computer slept or
 * had no network, and a message that is taken for a draft then would be sent a second time.
 */
const findAccountsOutOfReach = async (
  mailbox: MailboxContext,
  accountIds: ReadonlySet<string>,
): Promise<ReadonlySet<string>> => {
  // Read before the waits: afterwards it may be that of another user.
  const { syncManager } = mailbox
  const outOfReach = new Set<string>()
  for (const accountId of accountIds) {
    if (!isOutlookAccountId(accountId) || isAccountAuthBlocked(accountId)) continue
    const folderId = _resolveSentItemsFolderId(mailbox, accountId)
    const result = await syncManager
      ?.updateFolder(accountId, folderId, { force: true, rerunAfterInFlight: true })
      .catch(() => null)
    if (!result?.ok || result.kind === 'throttled') outOfReach.add(accountId)
  }
  return outOfReach
}
