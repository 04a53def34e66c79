import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { isSnoozeEnabledSync } from '#shared/mail/snooze.ts'
import { computeEmailFolders } from '../cache/email-folders.ts'
import { type FeedWatch, reviseItems } from '../changes/feed-watch.ts'
import { _sweepSendConfirms } from '../hard-delete.ts'
import { resolveInboxId } from '../outlook/folder-keys.ts'
import { _buildSnapshotItems, announceSentDrafts } from '../snapshots.ts'
import { reassertSnoozesAfterWrite } from '../snooze-events.ts'
import { _clearMessageGoneFor, _requireAccountEmail, findAccount, findProgress } from '../sync-accounts.ts'
import type { RepairRun } from './repair-run.ts'

/**
 * The longest time between the date of a message and its arrival. Mail carries the time at which it was written, and
 * some servers let an unknown sender wait for minutes.
 */
const LONGEST_DELIVERY_MS = 15 * 60_000

/** Files the listed messages that the folder lacks. Those that are cached elsewhere keep their other folders. */
export const insertMissing = async (
  run: RepairRun,
  listed: readonly ParsedEmail[],
  feed: FeedWatch,
): Promise<void> => {
  const { storage, accountId, isCurrent } = run
  const sync = run.syncManager.context
  const missing = await selectMissing(run, sync.cache.filterRecentlyDeleted(listed))
  if (missing.length === 0 || !isCurrent()) return

  const emails = missing.map(email => completeEmail(run, email))
  const snapshot = await _buildSnapshotItems(sync, accountId, emails)
  if (!isCurrent()) return
  const items = reviseItems(feed, snapshot)
  _clearMessageGoneFor(accountId, items)
  const insertedIds = await storage.setEmails(items)
  const reportedUntilMs = Date.parse(findProgress(sync, accountId)?.lastIncrementalSyncAt ?? '')
  // The change feed has not reported such mail yet, and would not announce what it finds stored.
  for (const { id, date } of emails)
    if (insertedIds.includes(id) && Date.parse(date) > reportedUntilMs - LONGEST_DELIVERY_MS)
      sync.unannouncedArrivals.add(id)
  announceSentDrafts(sync, accountId, items)
  run.counts.added += items.length

  await reassertSnoozesAfterWrite(sync, { accountId, lease: isCurrent }, items)
  await _sweepSendConfirms(sync)
}

const selectMissing = async (
  run: RepairRun,
  listed: readonly ParsedEmail[],
): Promise<readonly ParsedEmail[]> => {
  const { storage, accountId, folderId } = run
  const idsOf = (emails: readonly Readonly<{ id: string }>[]) => emails.map(({ id }) => id)
  const cachedFolders = await storage.getFoldersForEmails(accountId, idsOf(listed))
  const unfiled = listed.filter(({ id }) => !cachedFolders.get(id)?.includes(folderId))
  if (unfiled.length === 0) return []

  const cachedIds = new Set(idsOf(await storage.getStoredEmails(idsOf(unfiled))))
  const missing: ParsedEmail[] = []
  for (const email of unfiled) {
    if (!cachedIds.has(email.id) || (await belongsInFolder(run, email))) missing.push(email)
  }
  return missing
}

/**
 * Whether a listed message should be in the folder. The cache keeps some mail out of it on purpose, and each pass would
 * write that again.
 */
const belongsInFolder = async (
  { storage, syncManager, accountId, folderId }: RepairRun,
  email: ParsedEmail,
): Promise<boolean> => {
  if (!computeEmailFolders({ ...email, folderId: email.folderId || folderId }).includes(folderId))
    return false
  const isInbox = folderId === resolveInboxId(syncManager.context, accountId)
  if (!isInbox || !email.threadId || !isSnoozeEnabledSync()) return true
  return (await storage.getThreadSnooze(accountId, email.threadId))?.state !== 'snoozed'
}

const completeEmail = (
  { syncManager: { context: sync }, accountId, folderId }: RepairRun,
  email: ParsedEmail,
) => ({
  ...email,
  accountId,
  accountEmail: _requireAccountEmail(sync, accountId),
  provider: email.platform || findAccount(sync, accountId)?.platform,
  folderId: email.folderId || folderId,
  cachedAt: new Date(sync.now()).toISOString(),
})
