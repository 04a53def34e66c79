// Tells the scheduler and the queue the state of the network, which follows from the outcome of every request.

import { type NetworkSignal, setVURaziNetObserver } from '#main/foundation/http/observers.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { NetworkState } from '#shared/types/op-queue.ts'
import type { OpsService } from '../ops/ops-service.ts'
import type { PollResult } from '../sync/live/long-poll.ts'
import type { SyncEvents } from '../sync/sync-types.ts'
import { refreshAccountsFromServer } from './accounts/refresh.ts'
import type { MailboxContext } from './mailbox-context.ts'
import { _reconcileLongPollHealth } from './stream-health.ts'

export const observeNetwork = (mailbox: MailboxContext): void =>
  setVURaziNetObserver((signal, authenticated) => {
    mailbox.scheduler?.reportNetworkSignal({ ...signal, authenticated })
    _reportOpsNetworkSignal(mailbox.opsService, signal)
  })

export const stopObservingNetwork = (): void => setVURaziNetObserver(null)

/** Creates a listener of the queue's network state that catches up when the network is back. */
export const createReturnWatch = (mailbox: MailboxContext): ((state: NetworkState) => void) => {
  let before: NetworkState = 'unknown'
  return state => {
    const isBack = before === 'offline' || (before === 'online' && state === 'recovering')
    before = state
    if (isBack) catchUpWithServers(mailbox)
  }
}

/**
 * Creates a listener of each sync that notices when a mail server can be reached again. An IMAP server can be out of
 * reach while the system and the backend see a network: in a train, or where the backend runs on this computer.
 */
export const createServerWatch = (
  mailbox: MailboxContext,
): ((pass: SyncEvents['folderSyncCompleted']) => void) => {
  const unreached = new Set<string>()
  return ({ accountId, ok }) => {
    if (!ok && isImapAccountId(accountId)) unreached.add(accountId)
    if (!ok) return
    if (unreached.delete(accountId)) void mailbox.opsService?.retryAwaitedServers(accountId)
    void mailbox.opsService?.settleUncertainSends(accountId)
  }
}

/**
 * Ends all back-offs after the network was away or the computer asleep: nobody should wait for mail until the last of
 * them has ended.
 */
export const catchUpWithServers = (mailbox: MailboxContext): void => {
  const { api, syncManager, opsService, longPollService, scheduler } = mailbox
  if (!scheduler) return
  mailbox.returnedAt = mailbox.now()
  api.noteNetworkReturn()
  api.endWaitsForNews()
  syncManager?.forgetImapFailures()
  void opsService?.retryAwaitedServers()
  longPollService?.restart()
  _reconcileLongPollHealth(mailbox)
  scheduler.catchUpAfterOutage()
  if (mailbox.accountsRefreshFailureStreak > 0)
    void refreshAccountsFromServer(mailbox, { force: true, reason: 'network-back' })
}

/**
 * Passes on how a request of the change stream has ended. The HTTP client reports failed requests to the queue by
 * itself, but it cannot tell how a stream ends.
 */
export const reportPollResult = ({ scheduler, opsService }: MailboxContext, result: PollResult): void => {
  scheduler?.reportNetworkSignal(result)
  if (result.kind === 'ok' || result.kind === 'read_failed')
    opsService?.reportNetSignal({ kind: result.kind })
}

/**
 * Tells the queue the outcome of a request. An outage of the mail provider proves that the backend answers, so it must
 * not slow the queue down.
 */
export const _reportOpsNetworkSignal = (
  queue: Pick<OpsService, 'reportNetSignal'> | null,
  { kind, status, providerAttributed, responseComplete, isRecord }: NetworkSignal,
): void => {
  if (kind === 'ok') queue?.reportNetSignal({ kind, responseComplete, isRecord })
  else if (kind === 'http4xx') queue?.reportNetSignal({ kind, status: status ?? 400 })
  else if (kind === 'http5xx' && providerAttributed)
    queue?.reportNetSignal({ kind: 'provider5xx', status: status ?? 503 })
  else queue?.reportNetSignal({ kind })
}
