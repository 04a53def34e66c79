// Pulls the newest pages of a folder and writes them. A folder that is not live gets one page with bodies; a live one
// gets the headers of what is newer than its cache.

import type { EmailListPage } from '#main/mail-api/lists/email-list-page.ts'
import type { ListEmailsParams } from '#main/mail-api/lists/folder-pages.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { type FeedWatch, reviseItems, stampDrafts, watchFeed } from '../changes/feed-watch.ts'
import { applyUserMove } from '../changes/user-moves.ts'
import { _sweepSendConfirms } from '../hard-delete.ts'
import { isTrackedFolder, resolveInboxId } from '../outlook/folder-keys.ts'
import { noteProviderBackoff } from '../run-failures.ts'
import {
  _buildSnapshotItems,
  _resolveGroupDisplayName,
  _unmapStaleFolderRows,
  announceSentDrafts,
  removeOutdatedImapRows,
} from '../snapshots.ts'
import { reassertSnoozesAfterWrite } from '../snooze-events.ts'
import {
  _clearMessageGoneFor,
  _isFolderLive,
  _isImapAccount,
  _isOutlookAccount,
  _requireAccountEmail,
} from '../sync-accounts.ts'
import { _emit, _log } from '../sync-events.ts'
import type {
  AccountLease,
  AccountSnapshot,
  AccountSyncProgress,
  FolderRef,
  SyncContext,
} from '../sync-types.ts'
import { assertLease, assertWritable } from '../write-guards.ts'
import { keepFeedBehind, readFeedCursor } from './cursor-capture.ts'

const RETRIES = { maxRetries: 2, retryDelay: 1000 } as const

export type FolderPull = FolderRef &
  Readonly<{ account: AccountSnapshot; progress: AccountSyncProgress; lease: AccountLease }>

export type PageLoopResult = Readonly<{
  hasMore: boolean
  enrichedCount: number
  oldestEmailDateMs: number | null
  /** Conversations that the folder did not hold before. */
  newThreadCount: number
}>

type PagePlan = Readonly<{
  mode: 'bootstrap' | 'refresh'
  limits: readonly number[]
  request: Pick<ListEmailsParams, 'includeBody' | 'timeoutMs' | 'afterDate' | 'fillsGaps'>
  /** Epoch milliseconds. Mail that is older has been in the folder before, until the cache was cleaned up. */
  newsFromMs?: number | null
  /** True when the folder held older mail before. */
  continuesList?: boolean
  /** True when no change feed brings what the page leaves out. */
  hasNoFeed?: boolean
}>

/**
 * Pulls the newest pages of a folder. Fails when the first page does, or a write. A later page that fails only ends the
 * loop.
 */
export const _fetchAndApplyTopN = async (
  sync: SyncContext,
  pull: FolderPull,
  { markLive = false } = {},
): Promise<PageLoopResult> => {
  const { accountId, folderId, lease } = pull
  const plan = await planPages(sync, pull)
  const { mode, limits, request } = plan
  _log(sync, 'info', 'topN sync', {
    accountId,
    folderId,
    mode,
    includeBody: Number(request.includeBody),
    pages: limits.join('+'),
    afterDate: request.afterDate ?? 'none',
  })

  const received: ParsedEmail[] = []
  const newThreadKeys = new Set<string>()
  const cursorAtStart = readFeedCursor(pull)
  using feed = watchFeed(sync)
  let hasMore = false
  for await (const page of requestPages(sync, pull, plan)) {
    const emails = page.emails.map(email => completeEmail(sync, pull, email))
    for (const key of await findNewThreadKeys(sync, pull, emails)) newThreadKeys.add(key)
    const holdFeed = async () => {
      assertWritable(sync, lease)
      if (markLive && !isGroupFolderId(folderId, accountId))
        await keepFeedBehind(sync, pull, cursorAtStart, page.syncToken)
    }
    // Held before the write against a crash, and after it against a cycle that has run in between.
    await holdFeed()
    if (emails.length > 0) await writePage(sync, pull, plan, { ...page, emails }, feed)
    await holdFeed()
    if (mode === 'bootstrap' && page.uidvalidity !== undefined)
      await removeOutdatedImapRows(sync, pull, page.uidvalidity)
    received.push(...emails)
    hasMore = page.hasMore || Boolean(page.pageToken)
  }

  assertWritable(sync, lease)
  await sync.storage.saveFolderCursor(accountId, folderId, {
    lastFetchedAt: new Date(sync.now()).toISOString(),
    ...(markLive && { initialSyncDone: true }),
    ...(mode === 'bootstrap' && { hasMore }),
  })
  const hasDrafts = received.some(({ isDraft }) => isDraft)
  if (hasDrafts && (await sync.storage.lowerFloorToDrafts(accountId, folderId)))
    _emit(sync, 'topNPageWritten', { accountId, folderId })
  return {
    hasMore,
    enrichedCount: received.length,
    oldestEmailDateMs: findOldestDateMs(received),
    newThreadCount: newThreadKeys.size,
  }
}

const planPages = async (
  sync: SyncContext,
  { accountId, folderId, progress }: FolderPull,
): Promise<PagePlan> => {
  const { config } = sync
  if (await _isFolderLive(sync, accountId, folderId)) {
    // Rules and other devices also file older mail in such a folder, and no change feed reports it.
    const isUnfollowed =
      _isOutlookAccount(accountId, progress) &&
      !isGroupFolderId(folderId) &&
      !isTrackedFolder(sync, accountId, folderId)
    const hasNoFeed = isUnfollowed || isGroupFolderId(folderId, accountId)
    const newestDate = await sync.storage.getNewestSyncAnchorDate(accountId, folderId)
    // The date is left out rather than null, which the server would take for a filter.
    const afterDate = isUnfollowed ? undefined : (newestDate ?? undefined)
    const limits = hasNoFeed ? [config.headerBatchSize] : config.refreshPageSizes
    const newsFromMs = afterDate ? null : await readFloorMs(sync, { accountId, folderId })
    const request = { includeBody: false, afterDate }
    return { mode: 'refresh', limits, request, newsFromMs, continuesList: Boolean(newestDate), hasNoFeed }
  }
  if (_isOutlookAccount(accountId, progress)) {
    const request = { includeBody: true, timeoutMs: config.outlookBootstrapTimeoutMs }
    return { mode: 'bootstrap', limits: [config.outlookBootstrapBatchSize], request }
  }
  return {
    mode: 'bootstrap',
    limits: [config.headerBatchSize],
    request: { includeBody: true, fillsGaps: true },
  }
}

/** Requests the pages. Each is asked for only when the one before it has been written. */
async function* requestPages(
  sync: SyncContext,
  { accountId, folderId, lease }: FolderPull,
  { limits, request }: PagePlan,
): AsyncGenerator<EmailListPage> {
  const where = { accountId, folderId }
  const groupDisplayName = _resolveGroupDisplayName(sync, accountId, folderId) || undefined
  const params = {
    ...request,
    ...RETRIES,
    accountId,
    folderId,
    groupDisplayName,
    signal: sync.closing.signal,
  }
  let pageToken: string | undefined
  let keptCount = 0
  for (const [index, limit] of limits.entries()) {
    assertWritable(sync, lease)
    const askedAt = sync.now()
    let page: EmailListPage
    try {
      page = await sync.emailApi.listEmails({ ...params, limit, pageToken })
    } catch (error) {
      if (index === 0) {
        _log(sync, 'warn', 'topN first page failed', { ...where, reason: error })
        throw error
      }
      _log(sync, 'warn', `topN page ${index + 1}/${limits.length} failed (kept ${keptCount} prior emails)`, {
        ...where,
        reason: error,
      })
      if (lease()) noteProviderBackoff(sync, accountId, error)
      return
    }
    assertWritable(sync, lease)
    yield { ...page, emails: stampDrafts(page.emails, askedAt) }
    if (page.emails.length === 0 || !page.hasMore || !page.pageToken) return
    keptCount += page.emails.length
    pageToken = page.pageToken
  }
}

const completeEmail = (
  sync: SyncContext,
  { accountId, folderId, account, progress }: FolderPull,
  email: ParsedEmail,
) => ({
  ...email,
  accountId,
  accountEmail: _requireAccountEmail(sync, accountId),
  provider: email.platform || account.platform || progress.platform || 'gmail',
  folderId: email.folderId || folderId,
  cachedAt: email.cachedAt ?? new Date(sync.now()).toISOString(),
})

const findNewThreadKeys = async (
  sync: SyncContext,
  { accountId, folderId }: FolderRef,
  emails: readonly ParsedEmail[],
): Promise<readonly string[]> => {
  const keys = emails.map(({ id, threadId }) => threadId || id)
  try {
    const heldKeys = await sync.storage.getFolderThreadKeys(accountId, folderId, keys)
    return keys.filter(key => !heldKeys.has(key))
  } catch (error) {
    _log(sync, 'warn', 'getFolderThreadKeys failed', { accountId, folderId, reason: error })
    return keys
  }
}

const writePage = async (
  sync: SyncContext,
  pull: FolderPull,
  { mode, newsFromMs, continuesList, hasNoFeed }: PagePlan,
  page: EmailListPage,
  feed: FeedWatch,
): Promise<void> => {
  const { accountId, folderId, progress, lease } = pull
  const { emails } = page
  const startedAt = sync.now()
  const isCutOff = hasNoFeed === true && page.hasMore && (await isOldestNew(sync, pull, page))
  const listed = await _buildSnapshotItems(sync, accountId, emails)
  assertWritable(sync, lease)
  const items = reviseItems(
    feed,
    listed.filter(({ email }) => !sync.cache.isFinishedDraft(email)),
  )
  _clearMessageGoneFor(accountId, items)
  const insertedIds = await sync.storage.setEmails(items)
  const inboxId = resolveInboxId(sync, accountId)
  // A page announces its mail for its own folder alone, and the change feed does not announce what it finds stored.
  const isUnannounced = ({ email, folders }: (typeof items)[number]) =>
    folderId !== inboxId && folders.includes(inboxId) && insertedIds.includes(email.id)
  for (const { email } of items.filter(isUnannounced)) sync.unannouncedArrivals.add(email.id)
  announceSentDrafts(sync, accountId, listed)
  await _sweepSendConfirms(sync)
  await reassertSnoozesAfterWrite(sync, { accountId, lease }, items)

  assertLease(lease)
  const written = items.map(({ email }) => email)
  const newIds = written
    .filter(({ id, date }) => insertedIds.includes(id) && !(Date.parse(date) < (newsFromMs ?? -Infinity)))
    .map(({ id }) => id)
  const present = written.map(email => applyUserMove(sync, startedAt, email))
  if (mode === 'refresh') announcePage(sync, pull, present, newIds)
  // An IMAP server picks new mail by its arrival, and the sender may have given it any date, so its dates set no floor.
  if (mode === 'refresh' && _isImapAccount(accountId, progress)) return
  const oldestMs = findPageFloorMs(page)
  if (oldestMs === null) return
  if (mode === 'bootstrap') {
    await _unmapStaleFolderRows(sync, accountId, folderId, new Set(emails.map(({ id }) => id)), oldestMs)
  }
  // A list without a floor goes all the way down. Only a page with a gap below it may cut the list off: a draft of this
  // device can be older than its server's copy.
  const leavesGap = isCutOff || (!continuesList && page.hasMore)
  if (mode === 'refresh' && !leavesGap && (await readFloorMs(sync, pull)) === null) return
  assertWritable(sync, lease)
  if (isCutOff)
    await sync.storage.saveFolderCursor(accountId, folderId, { syncedOldestDateTs: oldestMs, hasMore: true })
  else await sync.storage.pullDownSyncedOldestDate(accountId, folderId, oldestMs)
}

/**
 * Whether the oldest message of the page is new to the folder, into which another device may have moved it. There may
 * be more between that message and the mail of the last look, so the list ends there, and the server's next page
 * follows. The page may still list what the user has just taken out.
 */
const isOldestNew = async (
  { storage, userMoves }: SyncContext,
  { accountId, folderId }: FolderRef,
  page: EmailListPage,
): Promise<boolean> => {
  const oldestMs = findPageFloorMs(page)
  const oldestIds = page.emails.filter(({ date }) => Date.parse(date) === oldestMs).map(({ id }) => id)
  const foldersById = await storage.getFoldersForEmails(accountId, oldestIds)
  return oldestIds.some(id => !userMoves.has(id) && !foldersById.get(id)?.includes(folderId))
}

const readFloorMs = async ({ storage }: SyncContext, { accountId, folderId }: FolderRef) =>
  (await storage.getFolderCursor(accountId, folderId))?.syncedOldestDateTs ?? null

const announcePage = (
  sync: SyncContext,
  { accountId, folderId, lease }: FolderPull,
  pageEmails: readonly ParsedEmail[],
  newIds: readonly string[],
): void => {
  _emit(sync, 'topNPageWritten', { accountId, folderId })
  const emails = pageEmails.filter(({ id }) => newIds.includes(id))
  if (emails.length === 0) return
  _log(sync, 'info', '📣 Emitting newEmails', {
    accountId,
    count: emails.length,
    newCount: newIds.length,
    folders: 1,
    source: 'topn_refresh',
  })
  assertLease(lease)
  _emit(sync, 'newEmails', {
    accountId,
    emails,
    byFolder: { [folderId]: newIds },
    newlyAddedIds: newIds,
  })
}

/** Returns the time down to which a page leaves nothing out, in epoch milliseconds. */
export const findPageFloorMs = ({ emails, floorMs }: EmailListPage): number | null =>
  floorMs ?? findOldestDateMs(emails)

const findOldestDateMs = (emails: readonly ParsedEmail[]): number | null => {
  const dates = emails.map(({ date }) => Date.parse(date)).filter(Number.isFinite)
  return dates.length > 0 ? Math.min(...dates) : null
}
