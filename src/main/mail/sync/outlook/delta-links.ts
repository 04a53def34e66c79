// Keeps the delta links of an Outlook account, one for each tracked folder, and the page tokens of unfinished walks.

import { isRecent } from '#main/foundation/clock.ts'
import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import { messageOf } from '#shared/outside-values.ts'
import { wireList } from '#shared/read-fields.ts'
import { noteProviderBackoff } from '../run-failures.ts'
import { _log } from '../sync-events.ts'
import { _persistState } from '../sync-state.ts'
import type { AccountSyncProgress, SyncContext } from '../sync-types.ts'
import { TRACKED_FOLDER_KEYS } from './folder-keys.ts'

const FAILED_FOLDER_RETRY_MS = 30 * 60_000

type Retry = Readonly<{ reason: 'startup' | 'interval'; folders: readonly string[] }>

/**
 * Accounts whose late links have been asked for. The answer can take a minute, in which each new message brings a tick.
 */
const awaitingLateLinks = new WeakSet<AccountSyncProgress>()

export const isUsableLink = (link: string | null | undefined): link is string =>
  typeof link === 'string' && link.startsWith('http')

/** Stores the link of a folder. `historyId` mirrors that of the inbox. */
export const storeDeltaLink = (progress: AccountSyncProgress, key: string, link: string): void => {
  progress.folderDeltaLinks = { ...progress.folderDeltaLinks, [key]: link }
  if (key === 'inbox') progress.historyId = link
}

export const dropDeltaLink = (progress: AccountSyncProgress, key: string): void => {
  delete progress.folderDeltaLinks?.[key]
  storeResumeToken(progress, key, undefined)
  if (key === 'inbox') progress.historyId = null
}

/** Stores where the folder's next walk goes on. Without a token it begins at the folder's link. */
export const storeResumeToken = (
  progress: AccountSyncProgress,
  key: string,
  token: string | undefined,
): void => {
  const { [key]: _, ...others } = progress.outlookDeltaPageTokens ?? {}
  const tokens = token ? { ...others, [key]: token } : others
  if (Object.keys(tokens).length > 0) progress.outlookDeltaPageTokens = tokens
  else delete progress.outlookDeltaPageTokens
}

export const _outlookHasMissingBootstrapDeltaLinks = (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
): boolean => _isOutlookFailedDeltaRetryDue(sync, accountId, progress) || listMissingKeys(progress).length > 0

/** Asks for the links that are missing, and leaves the others alone. Never throws: a bootstrap goes on without. */
export const _fetchOutlookDeltaLink = async (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
): Promise<void> => {
  const lease = sync.cache.captureAccountLease(accountId)
  if (!lease()) return
  if (!progress.targetDate) {
    _log(sync, 'warn', `No targetDate for Outlook ${accountId}, skipping deltaLink fetch`)
    return
  }

  let retry: Retry | undefined
  try {
    await repairInboxMirror(sync, accountId, progress)
    if (!lease()) return
    retry = beginRetry(sync, accountId, progress)
    const folders = listMissingKeys(progress)
    if (folders.length === 0) return logNothingMissing(sync, accountId, progress)

    const answer = await sync.emailApi.getOutlookDeltaLinks({
      accountId,
      afterDate: progress.targetDate,
      folders,
    })
    if (!lease()) return
    const failed = wireList(answer.failedFolders).filter(key => typeof key === 'string')
    adoptLinks(sync, accountId, progress, answer.deltaLinks)
    noteFailedFolders(sync, accountId, progress, failed)
    await _persistState(sync)
    if (retry) reportRetry(sync, accountId, retry, Object.keys(answer.deltaLinks), failed)
  } catch (error) {
    _log(sync, 'error', `Failed to get Outlook deltaLinks: ${messageOf(error)}`)
    if (lease()) noteProviderBackoff(sync, accountId, error)
    if (retry) abandonRetry(progress, retry)
  }
}

/**
 * Fetches links that came too late for the first page of their folder: no bootstrap will ever ask for them again. Never
 * throws.
 */
export const fetchLateDeltaLinks = async (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
): Promise<void> => {
  const links = progress.folderDeltaLinks
  if (TRACKED_FOLDER_KEYS.every(key => links?.[key])) return
  const triedAt = sync.outlookFailedDeltaRetryAt.get(accountId) ?? 0
  const hasJustTried = isRecent(triedAt, sync.now(), FAILED_FOLDER_RETRY_MS)
  if (hasJustTried || awaitingLateLinks.has(progress) || sync.rateLimitGate?.isThrottled(accountId)) return
  awaitingLateLinks.add(progress)
  await _fetchOutlookDeltaLink(sync, accountId, progress)
  awaitingLateLinks.delete(progress)
  // Noted whatever the result was, because some accounts lack one of the folders.
  sync.outlookFailedDeltaRetryAt.set(accountId, sync.now())
}

const _isOutlookFailedDeltaRetryDue = (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
): boolean => {
  if (!progress.outlookFailedDeltaFolders?.length) return false
  const triedAt = sync.outlookFailedDeltaRetryAt.get(accountId)
  return triedAt === undefined || !isRecent(triedAt, sync.now(), FAILED_FOLDER_RETRY_MS)
}

const listMissingKeys = ({
  folderDeltaLinks,
  outlookFailedDeltaFolders,
}: AccountSyncProgress): readonly string[] =>
  TRACKED_FOLDER_KEYS.filter(key => !folderDeltaLinks?.[key] && !outlookFailedDeltaFolders?.includes(key))

const repairInboxMirror = async (sync: SyncContext, accountId: string, progress: AccountSyncProgress) => {
  const { historyId } = progress
  const inboxLink = progress.folderDeltaLinks?.inbox
  // The present link is kept: a new one would skip what has come since.
  if (!inboxLink && isUsableLink(historyId)) storeDeltaLink(progress, 'inbox', historyId)
  if (historyId || !inboxLink) return
  progress.historyId = inboxLink
  _log(sync, 'warn', 'outlook history_id mirror repaired', { accountId, source: 'folder_delta_links' })
  await _persistState(sync)
}

const logNothingMissing = (sync: SyncContext, accountId: string, progress: AccountSyncProgress): void => {
  const have = Object.keys(progress.folderDeltaLinks ?? {}).length
  const failed = progress.outlookFailedDeltaFolders?.length ?? 0
  _log(sync, 'warn', 'outlook delta_links noop', {
    accountId,
    have,
    failed,
    historyId: progress.historyId ? 'present' : '-',
  })
}

const adoptLinks = (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
  links: Readonly<Record<string, string>>,
): void => {
  const keys = Object.keys(links)
  if (keys.length === 0) {
    _log(sync, 'warn', `No deltaLinks returned for Outlook ${accountId}`)
    return
  }
  for (const key of keys.filter(key => !progress.folderDeltaLinks?.[key]))
    storeResumeToken(progress, key, undefined)
  // Two first syncs may both have asked. A page may already rely on the links that came first.
  progress.folderDeltaLinks = { ...links, ...progress.folderDeltaLinks }
  progress.historyId ||= progress.folderDeltaLinks.inbox ?? null
}

const noteFailedFolders = (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
  failed: readonly string[],
): void => {
  if (failed.length === 0) return
  progress.outlookFailedDeltaFolders = [
    ...new Set([...(progress.outlookFailedDeltaFolders ?? []), ...failed]),
  ]
  sync.outlookFailedDeltaRetryAt.set(accountId, sync.now())
}

/** Makes the failed folders missing again, when their retry is due. */
const beginRetry = (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
): Retry | undefined => {
  if (!_isOutlookFailedDeltaRetryDue(sync, accountId, progress)) return undefined
  const reason = sync.outlookFailedDeltaRetryAt.has(accountId) ? 'interval' : 'startup'
  const folders = progress.outlookFailedDeltaFolders ?? []
  sync.outlookFailedDeltaRetryAt.set(accountId, sync.now())
  progress.outlookFailedDeltaFolders = []
  _log(sync, 'info', 'outlook delta_links retry', {
    accountId,
    reason,
    count: folders.length,
    folders: folders.join(','),
  })
  return { reason, folders }
}

const reportRetry = (
  sync: SyncContext,
  accountId: string,
  { reason, folders }: Retry,
  linked: readonly string[],
  failed: readonly string[],
): void => {
  const retried = folders.length
  const recovered = folders.filter(key => linked.includes(key)).length
  const failedAgain = folders.filter(key => failed.includes(key)).length
  _log(sync, 'info', 'outlook delta_links retry done', { accountId, reason, retried, recovered, failedAgain })
  MailTelemetry.deltaLinksRetry({ reason, outcome: 'ok', retried, recovered, failedAgain })
}

const abandonRetry = (progress: AccountSyncProgress, { reason, folders }: Retry): void => {
  progress.outlookFailedDeltaFolders = [...folders]
  const retried = folders.length
  MailTelemetry.deltaLinksRetry({ reason, outcome: 'error', retried, recovered: 0, failedAgain: retried })
}
