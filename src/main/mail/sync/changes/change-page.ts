// Writes one page of a change feed, and ends the run. The cycles of Gmail and IMAP and the ticks of Outlook share this.
// Every write gives the same result when it is repeated, as it is after a run that failed.

import type { ChangesPage } from '#main/mail-api/changes/changes-page.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { isImapAccountId, isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { isGmailArchivedFolderSet } from '#shared/mail/folder-ids.ts'
import { _fetchFullEmails } from '../body-fetch.ts'
import { computeEmailFolders } from '../cache/email-folders.ts'
import { createUnmapDeps, unmapAndMaybeDelete } from '../cache-repair.ts'
import { _hardDeleteEmail, _sweepSendConfirms } from '../hard-delete.ts'
import {
  _accumulateAddedDate,
  _rearmHasMoreForBelowFloorAdds,
  createOldestAddedDates,
} from '../pull/load-more.ts'
import { reassertSnoozesAfterWrite } from '../snooze-events.ts'
import { _clearMessageGoneFor, _requireAccountEmail } from '../sync-accounts.ts'
import { _emit, _log } from '../sync-events.ts'
import type { AccountLease, AccountSyncProgress, SyncContext } from '../sync-types.ts'
import { assertWritable } from '../write-guards.ts'
import { AddedMail, isDeletedBy } from './added-mail.ts'
import { noteFeedNews, reviseOpenPages } from './feed-watch.ts'
import { fileUnlabelledInArchive, readMoves } from './moved-in.ts'
import { patchRecord } from './patch-record.ts'
import { applyUserMove, isBeingMoved, takeHeldDepartures, takeUnlistedDepartures } from './user-moves.ts'

/** Keeps the writes short: between two of them the database thread serves the user's lists. */
const MAX_EMAILS_PER_WRITE = 100

export type ChangeRun = Readonly<{
  accountId: string
  startedAt: number
  progress: AccountSyncProgress
  lease: AccountLease
  added: AddedMail
  /** Ids of mail that was read from the server because it has moved into a synced folder. */
  movedIn: string[]
}>

export const beginChangeRun = (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
): ChangeRun => ({
  accountId,
  startedAt: sync.now(),
  progress,
  lease: sync.cache.captureAccountLease(accountId),
  added: new AddedMail(),
  movedIn: [],
})

export const countChanges = ({ added, updated, deleted }: ChangesPage): number =>
  added.length + updated.length + deleted.length

/**
 * Writes one page. `folderId` names the folder whose feed this is: a message that is deleted there may live on in
 * another.
 */
export const applyChangePage = async (
  sync: SyncContext,
  run: ChangeRun,
  page: ChangesPage,
  folderId: string | undefined,
): Promise<void> => {
  noteFeedNews(sync, run, page)
  await endOlderCovers(sync, run, page, folderId)
  const emails = completeAddedMail(sync, run, page.added)
  await applyUpdates(sync, run, page.updated)
  // Mail that has left the folder and returned is not deleted in between: it would be announced as new, and lose the
  // changes that wait for it.
  const keptIds = new Set(emails.map(({ id }) => id))
  const deletedIds = new Set([
    ...page.deleted,
    ...takeHeldDepartures(sync, run.accountId, folderId),
    ...(await takeUnlistedDepartures(sync, run.accountId, folderId, keptIds)),
  ])
  await applyDeletions(
    sync,
    run,
    [...deletedIds].filter(id => !keptIds.has(id)),
    folderId,
  )
  const newsFromMs = await readNewsFromMs(sync, run, folderId)
  for (let start = 0; start < emails.length; start += MAX_EMAILS_PER_WRITE) {
    const batch = emails.slice(start, start + MAX_EMAILS_PER_WRITE)
    await writeMail(sync, run, batch, insertedIds => {
      const unannouncedIds = batch.map(({ id }) => id).filter(id => sync.unannouncedArrivals.delete(id))
      const oldIds = batch.filter(({ date }) => Date.parse(date) < newsFromMs).map(({ id }) => id)
      const newIds = new Set([...insertedIds, ...unannouncedIds]).difference(new Set(oldIds))
      run.added.add(batch, [...newIds])
    })
  }
  if (!folderId) await fetchMovedIn(sync, run, page)
}

/**
 * The time from which mail of this page can be new, in epoch milliseconds. Outlook reports mail that another device has
 * marked as if it were new, and the cache does not know what lies below the part of the folder that it has listed.
 */
const readNewsFromMs = async (
  sync: SyncContext,
  { accountId, lease }: ChangeRun,
  folderId: string | undefined,
): Promise<number> => {
  if (!folderId || !isOutlookAccountId(accountId)) return -Infinity
  assertWritable(sync, lease)
  const cursor = await sync.storage.getFolderCursor(accountId, folderId)
  return (cursor?.hasMore && cursor.syncedOldestDateTs) || -Infinity
}

/**
 * Deletes the confirmed changes that this page overtakes. They would go on hiding for minutes what another device has
 * done after them.
 */
const endOlderCovers = async (
  sync: SyncContext,
  { accountId, startedAt }: ChangeRun,
  { added, updated, deleted }: ChangesPage,
  folderId: string | undefined,
): Promise<void> => {
  const isLate = isOutlookAccountId(accountId)
  const news = [
    ...added.map(email => ({ emailId: email.id, ...(isLate && { folderId: email.folderId }) })),
    ...(isLate
      ? deleted.map(emailId => ({ emailId, folderId }))
      : updated.map(({ emailId }) => ({ emailId }))),
  ]
  const lagMs = isImapAccountId(accountId) ? 0 : sync.config.feedLagMs
  if (news.length > 0) await sync.hooks.beforeFeedNews?.(accountId, startedAt - lagMs, news)
}

export const stampIncrementalSync = (
  sync: SyncContext,
  progress: AccountSyncProgress,
  changes: number,
): void => {
  progress.lastIncrementalSyncAt = new Date(sync.now()).toISOString()
  progress.lastIncrementalChangesCount = changes
  progress.totalIncrementalSyncs = (progress.totalIncrementalSyncs ?? 0) + 1
}

/**
 * Announces the mail of a run, also after a failure: the next run finds it stored, and would not announce it as new.
 */
export const announceAddedMail = (
  sync: SyncContext,
  { accountId, lease, added, startedAt }: ChangeRun,
): void => {
  const event = added.toEvent(accountId, email => applyUserMove(sync, startedAt, email))
  if (event.emails.length === 0 || !lease()) return
  _log(sync, 'info', 'Emitting newEmails', {
    accountId,
    count: event.emails.length,
    newCount: event.newlyAddedIds.length,
    folders: Object.keys(event.byFolder).length,
  })
  _emit(sync, 'newEmails', { ...event, askedAt: startedAt })
}

const completeAddedMail = (
  sync: SyncContext,
  { accountId, progress }: ChangeRun,
  records: readonly ParsedEmail[],
): readonly ParsedEmail[] =>
  records.flatMap(record => {
    const platform = record.platform || progress.platform || 'gmail'
    // A rule of the user's can archive new mail and mark it as read, which leaves no label.
    const isArchived = platform === 'gmail' && isGmailArchivedFolderSet(record.labelIds)
    const email = {
      ...(isArchived ? fileUnlabelledInArchive(record) : record),
      accountId,
      accountEmail: _requireAccountEmail(sync, accountId),
      provider: platform,
      platform,
      cachedAt: record.cachedAt ?? new Date(sync.now()).toISOString(),
    }
    if (computeEmailFolders(email).length > 0) return email
    _log(sync, 'warn', 'added mail without a folder dropped', { accountId, emailId: email.id })
    return []
  })

const applyUpdates = async (sync: SyncContext, run: ChangeRun, updates: ChangesPage['updated']) => {
  for (const update of updates) {
    assertWritable(sync, run.lease)
    _clearMessageGoneFor(run.accountId, [update])
    run.added.patch(update.emailId, update.patch)
    reviseOpenPages(sync, update.emailId, email => patchRecord(email, update.patch))
    await sync.storage.patchEmail(update.emailId, update.patch, run.accountId)
  }
  if (updates.length > 0) await _sweepSendConfirms(sync)
}

const applyDeletions = async (
  sync: SyncContext,
  { accountId, lease, added }: ChangeRun,
  emailIds: readonly string[],
  folderId: string | undefined,
) => {
  const deps = createUnmapDeps(sync, lease)
  for (const emailId of emailIds) {
    // Another device has moved the message on from where the user had put it.
    if (folderId && sync.userMoves.get(emailId)?.folderId === folderId) sync.userMoves.delete(emailId)
    // The draft of another program, in which the user has gone on writing here, stays: no IMAP server has those words.
    if (isImapAccountId(accountId) && (await sync.storage.hasPendingDraft(emailId))) continue
    if (folderId && (await isBeingMoved(sync, emailId, { accountId, folderId }))) {
      // Without this, the user's move would not be written again after this news.
      sync.feedNews.delete(emailId)
      sync.heldDepartures.set(emailId, { accountId, folderId })
      continue
    }
    await sync.hooks.beforeDeletion?.(emailId, accountId)
    assertWritable(sync, lease)
    added.delete(emailId, folderId)
    reviseOpenPages(sync, emailId, email => (isDeletedBy(folderId, email) ? null : email))
    const hasLeft = folderId && (await unmapAndMaybeDelete(emailId, folderId, accountId, deps))
    if (!folderId || (!hasLeft && (await isHiddenBySnooze(sync, emailId, accountId))))
      await _hardDeleteEmail(sync, emailId, accountId)
  }
}

/**
 * Whether a snooze hides the message, which then has no folder here until its return. When another program has deleted
 * or filed it, it would come back into the inbox: the id of an IMAP message holds for one folder only.
 */
const isHiddenBySnooze = async (
  { storage }: SyncContext,
  emailId: string,
  accountId: string,
): Promise<boolean> => {
  const email = isImapAccountId(accountId) ? await storage.getEmail(emailId) : null
  if (!email?.threadId || (await storage.getFoldersForEmail(emailId)).length > 0) return false
  return (await storage.getThreadSnooze(accountId, email.threadId)) !== null
}

/**
 * Reads mail that has moved into a synced folder and is not in the cache. It is no new mail. A run reads one batch at
 * most, and leaves the rest of a mass move to the repair.
 */
const fetchMovedIn = async (sync: SyncContext, run: ChangeRun, { updated, deleted }: ChangesPage) => {
  const room = sync.config.maxFullBodyBatchSize - run.movedIn.length
  const updates = updated.filter(({ emailId }) => !deleted.includes(emailId))
  const { uncachedIds, cached } = await readMoves(sync, run.accountId, updates)
  if (run.lease()) await _rearmHasMoreForBelowFloorAdds(sync, run.accountId, cached)
  const missedIds = takeMissedMoves(sync, run).filter(id => !deleted.includes(id))
  const emailIds = [...new Set([...missedIds, ...uncachedIds])].slice(0, room)
  run.movedIn.push(...emailIds)
  const isThrottled = () => sync.rateLimitGate?.isThrottled(run.accountId) === true
  const fetched = isThrottled() ? [] : await _fetchFullEmails(sync, run.accountId, emailIds)
  const readIds = new Set(fetched.map(({ id }) => id))
  for (const id of emailIds) {
    // A message that fails twice is left to the repair. A failure because of a back-off does not count, also when that
    // has just begun.
    if (!readIds.has(id) && (isThrottled() || !missedIds.includes(id))) sync.missedMoves.set(id, run)
  }
  const emails = completeAddedMail(sync, run, fetched.map(fileUnlabelledInArchive))
  if (emails.length > 0) await reassertSnoozesAfterWrite(sync, run, await writeMail(sync, run, emails))
}

/** Takes the moved mail that earlier runs could not read: the feed has gone on, and no longer reports it. */
const takeMissedMoves = ({ missedMoves }: SyncContext, run: ChangeRun): readonly string[] => {
  const missed = [...missedMoves].filter(
    ([, missedBy]) => missedBy !== run && missedBy.accountId === run.accountId,
  )
  return missed.map(([emailId]) => {
    missedMoves.delete(emailId)
    return emailId
  })
}

const writeMail = async (
  sync: SyncContext,
  run: ChangeRun,
  emails: readonly ParsedEmail[],
  onWritten?: (insertedIds: readonly string[]) => void,
) => {
  const { accountId, lease, startedAt } = run
  const items = emails
    .filter(email => !sync.cache.isFinishedDraft(email))
    .map(email => applyUserMove(sync, startedAt, email))
    .map(email => ({ email, folders: computeEmailFolders(email) }))
  assertWritable(sync, lease)
  _clearMessageGoneFor(accountId, items)
  for (const { id } of emails) reviseOpenPages(sync, id, () => null)
  const insertedIds = await sync.storage.setEmails(items)
  onWritten?.(insertedIds)
  await _sweepSendConfirms(sync)

  const oldest = createOldestAddedDates()
  for (const { email, folders } of items) {
    for (const folderId of folders) _accumulateAddedDate(oldest, folderId, email)
  }
  if (lease()) await _rearmHasMoreForBelowFloorAdds(sync, accountId, oldest)
  return items
}
