// Walks the pages of one Outlook folder's change feed. Its link and page token change in memory; the tick saves them.

import { isDeepStrictEqual } from 'node:util'
import type { ChangesPage } from '#main/mail-api/changes/changes-page.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { _fetchFullEmails } from '../body-fetch.ts'
import { applyChangePage, type ChangeRun, countChanges } from '../changes/change-page.ts'
import { stampDrafts } from '../changes/feed-watch.ts'
import { _applySnoozeEvents } from '../snooze-events.ts'
import { toFolderKey } from '../sync-accounts.ts'
import { _log } from '../sync-events.ts'
import type { SyncContext } from '../sync-types.ts'
import { _isStorageValid, assertWritable } from '../write-guards.ts'
import { storeDeltaLink, storeResumeToken } from './delta-links.ts'
import { resolveFolderId } from './folder-keys.ts'

/** What the walks of one tick share. */
export type DeltaRun = ChangeRun & {
  /** Aborted at the tick's deadline. */
  readonly signal: AbortSignal
  /** Changes of all walks, also of one that failed later. */
  changes: number
}

/** The place in the feed behind the last page that was applied. */
type Position = { link: string; pageToken: string | undefined }

/** Walks one folder. Throws on any failure, and at the deadline. */
export const _syncOutlookFolder = async (
  sync: SyncContext,
  run: DeltaRun,
  key: string,
  deltaLink: string,
): Promise<void> => {
  const { accountId, progress, lease, signal } = run
  const savedToken = progress.outlookDeltaPageTokens?.[key]
  if (savedToken) _log(sync, 'info', 'Outlook delta resume', { accountId, folderId: key, pageToken: 'yes' })
  const position: Position = { link: deltaLink, pageToken: savedToken }
  try {
    await walkPages(sync, run, key, position)
  } catch (error) {
    // The place is kept, or a backlog that is longer than one tick would begin at its first page for ever.
    const hasAdvanced = position.pageToken !== savedToken
    if (signal.aborted && hasAdvanced && lease() && _isStorageValid(sync)) {
      storeResumeToken(progress, key, position.pageToken)
    }
    throw error
  }

  assertWritable(sync, lease)
  if (position.link !== deltaLink || position.pageToken !== savedToken)
    storeDeltaLink(progress, key, position.link)
  storeResumeToken(progress, key, position.pageToken)
}

const walkPages = async (
  sync: SyncContext,
  run: DeltaRun,
  key: string,
  position: Position,
): Promise<void> => {
  const { accountId, lease, signal } = run
  const warn = (event: string, details: string) =>
    _log(sync, 'warn', `Outlook delta ${event} account_id:${accountId} folder_id:${key} ${details}`)
  let previous: ChangesPage | undefined
  let changes = 0

  for (let pages = 1; ; pages++) {
    signal.throwIfAborted()
    assertWritable(sync, lease)
    const { link: historyId, pageToken } = position
    const limit = sync.config.changesPageSize
    const askedAt = sync.now()
    const page = await sync.emailApi.fetchChanges({ accountId, historyId, pageToken, limit, signal })
    if (pageToken && page.pageToken === pageToken) {
      warn('loop detected', `pages:${pages} action:drop_page_token`)
      position.pageToken = undefined
      return
    }

    const count = countChanges(page)
    if (previous && toPageKey(page) === toPageKey(previous)) {
      // The same messages may really have changed twice.
      if (!hasSameChanges(page, previous)) await applyFolderPage(sync, run, key, page, askedAt)
      run.changes += count
      warn(
        'duplicate page — advancing cursor past it',
        `pages:${pages} changes:${count} action:advance_delta_link`,
      )
      position.link = page.pageToken || page.newHistoryId || position.link
      position.pageToken = undefined
      return
    }

    await applyFolderPage(sync, run, key, page, askedAt)
    if (count > 0) previous = page
    changes += count
    run.changes += count
    position.link = page.newHistoryId || position.link
    position.pageToken = page.pageToken ?? undefined
    if (!position.pageToken) return
    if (pages >= sync.config.outlookDeltaMaxPagesPerFolder) {
      warn('page cap reached (runaway backstop)', `pages:${pages} changes:${changes} resume_page_token:yes`)
      return
    }
  }
}

const applyFolderPage = async (
  sync: SyncContext,
  run: DeltaRun,
  key: string,
  page: ChangesPage,
  askedAt: number,
) => {
  const folderId = resolveFolderId(sync, run.accountId, key)
  const readAt = sync.now()
  const readWhole = await readIncomplete(sync, run.accountId, folderId, key, page)
  const readIds = new Set(readWhole.map(({ id }) => id))
  const reported = [...stampDrafts(page.added, askedAt), ...stampDrafts(readWhole, readAt)]
  const added = reported.map(email => ({
    ...email,
    platform: 'outlook',
    folderId: email.folderId || folderId,
  }))
  const updated = page.updated.filter(({ emailId }) => !readIds.has(emailId))
  const filedPage = { ...page, added, updated }
  await applyChangePage(sync, run, filedPage, folderId)
  assertWritable(sync, run.lease)
  if (key === 'inbox') await _applySnoozeEvents(sync, run.accountId, page.snoozeEvents, filedPage)
}

/**
 * Reads the messages that were reported without subject and sender, and are not known here. Drafts are always read,
 * because their text may be what has changed. The feed reports them only once, so those that could not be read get a
 * second attempt.
 */
const readIncomplete = async (
  sync: SyncContext,
  accountId: string,
  folderId: string,
  key: string,
  { added, updated, deleted }: ChangesPage,
): Promise<readonly ParsedEmail[]> => {
  const folderKey = toFolderKey(accountId, folderId)
  const reportedIds = updated.filter(({ mayBeNew }) => mayBeNew).map(({ emailId }) => emailId)
  const settledIds = new Set([...reportedIds, ...deleted, ...added.map(({ id }) => id)])
  const missedIds = (sync.missedFragments.get(folderKey) ?? []).filter(id => !settledIds.has(id))
  sync.missedFragments.delete(folderKey)
  const ids = [...reportedIds, ...missedIds]
  if (ids.length === 0) return []
  const foldersById = await sync.storage.getFoldersForEmails(accountId, ids)
  const isKnownHere = (id: string) => key !== 'drafts' && foldersById.get(id)?.includes(folderId)
  const wantedIds = ids.filter(id => !isKnownHere(id))
  const isThrottled = () => sync.rateLimitGate?.isThrottled(accountId) === true
  // The rest waits for a page that has less of its own to read.
  const askedIds = wantedIds.slice(0, isThrottled() ? 0 : sync.config.maxFullBodyBatchSize)
  const emails = await _fetchFullEmails(sync, accountId, askedIds)
  // An attempt that has met a back-off does not count.
  const triedIds = isThrottled() ? [] : askedIds.filter(id => missedIds.includes(id))
  const doneIds = new Set([...emails.map(({ id }) => id), ...triedIds])
  const leftIds = wantedIds.filter(id => !doneIds.has(id))
  if (leftIds.length > 0) sync.missedFragments.set(folderKey, leftIds)
  return emails
}

const toPageKey = ({ added, updated, deleted }: ChangesPage): string =>
  [...added.map(({ id }) => id), ...updated.map(({ emailId }) => emailId), ...deleted].sort().join(',')

const hasSameChanges = (one: ChangesPage, other: ChangesPage): boolean =>
  isDeepStrictEqual([one.added, one.updated, one.deleted], [other.added, other.updated, other.deleted])
