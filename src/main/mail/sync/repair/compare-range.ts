// Compares a date range of a folder with the server: lists it, patches what has drifted, removes what is gone.

import { isMissingFolder } from '#main/mail-api/direct/imap/open-folder.ts'
import type { ListEmailsParams } from '#main/mail-api/lists/folder-pages.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { confirmAbsentBeforeUnmap, diffAndPatchReconcilable, unmapAndMaybeDelete } from '../cache-repair.ts'
import { type FeedWatch, watchFeed } from '../changes/feed-watch.ts'
import { isExemptFromRemoval } from './removal-exemptions.ts'
import { describeFolder, type RepairRun } from './repair-run.ts'

export type RangeRequest = Pick<
  ListEmailsParams,
  'afterDate' | 'beforeDate' | 'limit' | 'timeoutMs' | 'priority'
> &
  Readonly<{ maxPages: number }>

export type RangeListing = Readonly<{
  serverIds: ReadonlySet<string>
  /** Only a complete list proves that a message is gone. "abandoned" means that the lease has ended. */
  outcome: 'complete' | 'truncated' | 'failed' | 'abandoned' | 'no-folder'
}>

/**
 * Lists a range. Each page is handed on as it comes: it is written while it is fresh, and no write holds the database
 * for long.
 */
export const listRange = async (
  run: RepairRun,
  { maxPages, ...request }: RangeRequest,
  applyPage: (emails: readonly ParsedEmail[], feed: FeedWatch) => Promise<void>,
): Promise<RangeListing> => {
  const { emailApi, syncManager, accountId, folderId, log, logTag, isCurrent } = run
  const { signal } = syncManager.context.closing
  const serverIds = new Set<string>()
  let pageToken: string | undefined
  let isFolderMissing = false
  for (let pageCount = 0; pageCount < maxPages; pageCount++) {
    if (!isCurrent()) return { serverIds, outcome: 'abandoned' }
    using feed = watchFeed(syncManager.context)
    const page = await emailApi
      .listEmails({ ...request, accountId, folderId, pageToken, includeBody: false, signal })
      .catch(error => {
        isFolderMissing = isMissingFolder(error)
        log.warn(`${logTag} fetch failed`, describeFolder(run), { partial: serverIds.size, reason: error })
      })
    if (!isCurrent()) return { serverIds, outcome: 'abandoned' }
    if (!page) return { serverIds, outcome: isFolderMissing ? 'no-folder' : 'failed' }
    for (const { id } of page.emails) serverIds.add(id)
    await applyPage(page.emails, feed)
    if (!page.pageToken && !page.hasMore) return { serverIds, outcome: 'complete' }
    if (!page.pageToken) break
    pageToken = page.pageToken
  }
  log.warn(`${logTag} page-truncated`, describeFolder(run), {
    pages: maxPages,
    serverCount: serverIds.size,
  })
  return { serverIds, outcome: 'truncated' }
}

/**
 * Patches cached mail that differs from the server's. It is compared as it is stored, because a change that still waits
 * in the queue is no drift.
 */
export const patchDrifted = async (
  run: RepairRun,
  emails: readonly ParsedEmail[],
  feed: FeedWatch,
): Promise<void> => {
  const rows = await run.storage.getStoredEmails(emails.map(({ id }) => id)).catch(error => {
    for (const { id } of emails) countRowFailure(run, 'patch', id, error)
    return []
  })
  const storedById = new Map(rows.map(row => [row.id, row]))
  for (const email of emails) {
    if (!run.isCurrent()) return
    const stored = storedById.get(email.id)
    try {
      const current = stored && feed.revise(email)
      if (current && (await diffAndPatchReconcilable(stored, current, run.accountId, run)))
        run.counts.patched++
    } catch (error) {
      countRowFailure(run, 'patch', email.id, error)
    }
  }
}

/**
 * Removes cached mail that the server no longer lists. `cachedIds` must have been read before the server was asked:
 * mail that has arrived since is in no list.
 */
export const removeUnlisted = async (
  run: RepairRun,
  cachedIds: readonly string[],
  { serverIds, outcome }: RangeListing,
): Promise<void> => {
  if (outcome !== 'complete') return
  const { accountId, folderId, counts } = run
  const candidates: string[] = []
  for (const emailId of cachedIds.filter(id => !serverIds.has(id))) {
    if (!run.isCurrent()) return
    try {
      if (!(await isExemptFromRemoval(run, emailId))) candidates.push(emailId)
    } catch (error) {
      countRowFailure(run, 'unmap', emailId, error)
    }
  }

  const { absent, failed } = await confirmAbsentBeforeUnmap(candidates, accountId, folderId, run)
  if (failed) counts.errors++
  for (const emailId of absent) {
    try {
      if (await unmapAndMaybeDelete(emailId, folderId, accountId, run)) counts.deleted++
    } catch (error) {
      countRowFailure(run, 'unmap', emailId, error)
    }
  }
}

const countRowFailure = (run: RepairRun, step: 'patch' | 'unmap', emailId: string, error: unknown): void => {
  run.counts.errors++
  run.log.warn(`${run.logTag} ${step} row failed`, describeFolder(run), { emailId, reason: error })
}
