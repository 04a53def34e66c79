// Turns a wake of the change stream into folder pulls, and their outcomes into the verdict that moves its cursor.

import type { ChangeEvent } from '#main/mail-api/wire/change-event.ts'
import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { sleepUnlessAborted } from '../sync/live/abortable-sleep.ts'
import type { InboxKey } from '../sync/live/mail-scheduler.ts'
import type { WakeReason, WakeVerdict } from '../sync/live/stream-cursor.ts'
import type { SyncManager } from '../sync/sync-manager.ts'
import type { SyncResult, UpdateFolderOptions } from '../sync/sync-types.ts'
import { getAccountPlatform } from './accounts/lookups.ts'
import { refreshAccountsFromServer } from './accounts/refresh.ts'
import { _findFolderIdByWellKnownName, _wellKnownNameForFolderId } from './folder-lookups.ts'
import type { MailboxContext } from './mailbox-context.ts'
import { _listAccountInboxKeys } from './stream-health.ts'

const LONG_POLL_ACCOUNT_DEADLINE_MS = 30_000

/** A pull that began before the wake cannot hold what the wake announces. */
const AFTER_THE_WAKE = { bypassThrottle: true, rerunAfterInFlight: true } as const

type PullOutcome = 'fetched' | 'throttled' | 'backoff' | 'error'

type FolderTarget = Readonly<{ folderId: string | undefined; wellKnownName: string | undefined }>

/** The accounts and folders that a wake names. Account ids, providers and well-known names are in lower case. */
type WakeTargets = Readonly<{
  foldersByAccount: ReadonlyMap<string, ReadonlyMap<string, FolderTarget>>
  /** Providers of the events that name no account. */
  providers: ReadonlySet<string>
}>

/** Pulls what a wake names. A wake without events, such as a reset of the stream, concerns every account. */
export const _dispatchLongPollSignal = async (
  mailbox: MailboxContext,
  events: readonly ChangeEvent[],
  { reason }: Readonly<{ reason: WakeReason }>,
): Promise<WakeVerdict> => {
  const { syncManager, api, log } = mailbox
  const { signal } = mailbox.closing
  if (!syncManager || signal.aborted) return 'not_consumed'
  const { foldersByAccount, providers } = readTargets(events)
  const isConcerned = ({ accountId }: InboxKey) =>
    events.length === 0 ||
    foldersByAccount.has(accountId.toLowerCase()) ||
    providers.has(getAccountPlatform(mailbox, accountId)?.toLowerCase() ?? '')

  const pulls: Promise<PullOutcome>[] = []
  const topRefreshes: Promise<boolean>[] = []
  for (const inbox of _listAccountInboxKeys(mailbox).filter(isConcerned)) {
    const { accountId } = inbox
    syncManager.markFolderDueNow(accountId, 'inbox')
    pulls.push(pullFolder(mailbox, syncManager, inbox, 'triggered'))
    const canRefresh = !mailbox.scheduler?.isServerDegraded() || api.usesNativeMail(accountId)
    if (canRefresh) topRefreshes.push(refreshTopOfFolder(mailbox, syncManager, inbox))

    for (const target of foldersByAccount.get(accountId.toLowerCase())?.values() ?? []) {
      const { folderId, wellKnownName } = completeTarget(mailbox, accountId, target)
      if (!folderId || folderId === inbox.folderId) continue
      if (wellKnownName) syncManager.markFolderDueNow(accountId, wellKnownName)
      const folder = { accountId, folderId }
      // No change feed covers the folders that the user has created at Outlook, and into which rules file new mail.
      if (canRefresh && !wellKnownName && isOutlookAccountId(accountId))
        topRefreshes.push(refreshTopOfFolder(mailbox, syncManager, folder, AFTER_THE_WAKE))
      else pulls.push(pullFolder(mailbox, syncManager, folder, 'folder-scoped'))
    }
  }

  const outcomes = await Promise.all(pulls.map(pull => _withDeadline<PullOutcome>(pull, 'error', signal)))
  const refreshed = await Promise.all(topRefreshes.map(refresh => _withDeadline(refresh, false, signal)))
  const scope = events.length === 0 ? 'all' : `accounts:${foldersByAccount.size}+providers:${providers.size}`
  const count = (wanted: PullOutcome) => outcomes.filter(outcome => outcome === wanted).length
  log.debug('long-poll signal dispatched', {
    scope,
    reason,
    eventCount: events.length,
    fetched: count('fetched'),
    throttled: count('throttled'),
    backoff: count('backoff'),
    errored: count('error'),
    topN: refreshed.filter(Boolean).length,
  })

  const verdict = classifyFanout(outcomes)
  if (verdict === 'no_target') {
    log.warn('long-poll wake had no inbox target', { accounts: mailbox.accounts.size, reason })
    void refreshAccountsFromServer(mailbox, { force: true, reason: 'longpoll-no-target' })
  }
  return verdict
}

/**
 * Decides whether the cursor may move. Waking again does not help accounts that are all in a back-off; their own
 * cursors keep the changes.
 */
const classifyFanout = (outcomes: readonly PullOutcome[]): WakeVerdict => {
  if (outcomes.length === 0) return 'no_target'
  return outcomes.includes('fetched') || outcomes.every(outcome => outcome === 'backoff')
    ? 'consumed'
    : 'not_consumed'
}

const readTargets = (events: readonly ChangeEvent[]): WakeTargets => {
  const foldersByAccount = new Map<string, Map<string, FolderTarget>>()
  const providers = new Set<string>()
  for (const { account, provider, folderId, folderWellKnownName } of events) {
    if (!account) {
      if (provider) providers.add(provider.toLowerCase())
      continue
    }
    const folders = foldersByAccount.getOrInsertComputed(account.toLowerCase(), () => new Map())
    const wellKnownName = folderWellKnownName?.toLowerCase()
    if (folderId || wellKnownName)
      folders.set(folderId || `wkn:${wellKnownName}`, { folderId, wellKnownName })
  }
  return { foldersByAccount, providers }
}

const completeTarget = (
  mailbox: MailboxContext,
  accountId: string,
  { folderId, wellKnownName }: FolderTarget,
) => ({
  folderId: folderId || (wellKnownName && _findFolderIdByWellKnownName(mailbox, accountId, wellKnownName)),
  wellKnownName: wellKnownName || _wellKnownNameForFolderId(mailbox, accountId, folderId),
})

const pullFolder = (
  { log }: MailboxContext,
  syncManager: SyncManager,
  { accountId, folderId }: InboxKey,
  logWord: 'triggered' | 'folder-scoped',
): Promise<PullOutcome> =>
  syncManager.updateFolder(accountId, folderId, AFTER_THE_WAKE).then(toOutcome, error => {
    log.warn(`long-poll ${logWord} updateFolder failed`, { accountId, folderId, message: error })
    return 'error'
  })

const toOutcome = (result: SyncResult): PullOutcome => {
  if (!result.ok) return 'error'
  if (result.kind !== 'throttled') return 'fetched'
  return result.throttleKind === 'backoff' ? 'backoff' : 'throttled'
}

const refreshTopOfFolder = (
  { log }: MailboxContext,
  syncManager: SyncManager,
  { accountId, folderId }: InboxKey,
  options: UpdateFolderOptions = {},
): Promise<boolean> =>
  syncManager.updateFolder(accountId, folderId, { ...options, force: true, background: true }).then(
    ({ ok }) => ok,
    error => {
      log.warn('long-poll top-N refresh failed', { accountId, folderId, message: error })
      return false
    },
  )

/** Waits for the work until the deadline, or until the mailbox closes. The work itself goes on. */
const _withDeadline = async <Result>(
  work: Promise<Result>,
  fallback: Result,
  closing: AbortSignal,
): Promise<Result> => {
  const done = new AbortController()
  const deadline = sleepUnlessAborted(LONG_POLL_ACCOUNT_DEADLINE_MS, AbortSignal.any([closing, done.signal]))
  try {
    return await Promise.race([work, deadline.then(() => fallback)])
  } finally {
    done.abort()
  }
}
