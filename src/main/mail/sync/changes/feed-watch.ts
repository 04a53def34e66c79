// Keeps an older page from overwriting what the change feed has brought. The feed reports each change once, so a page
// of a folder takes in what the feed has reported since the page was requested.

import { isRecent } from '#main/foundation/clock.ts'
import type { ChangesPage } from '#main/mail-api/changes/changes-page.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { computeEmailFolders } from '../cache/email-folders.ts'
import type { FeedRevision, SyncContext } from '../sync-types.ts'

const FEED_NEWS_KEPT_MS = 10 * 60_000

export type FeedWatch = Disposable &
  Readonly<{
    /**
     * Applies to a message what the feed has reported since. Returns the same record when that is nothing, and null
     * when the page must not write it. Nothing may be awaited between this and the write.
     */
    revise: FeedRevision
  }>

/** Must be called before the page is requested. */
export const watchFeed = (sync: SyncContext | undefined): FeedWatch => {
  const revisions = new Map<string, FeedRevision[]>()
  sync?.feedWatches.add(revisions)
  return {
    revise: email =>
      (revisions.get(email.id) ?? []).reduce<ParsedEmail | null>(
        (revised, revise) => revised && revise(revised),
        email,
      ),
    [Symbol.dispose]: () => void sync?.feedWatches.delete(revisions),
  }
}

/** Revises the messages of a page. Those that the feed has named are filed where the feed says. */
export const reviseItems = <Item extends Readonly<{ email: ParsedEmail; folders: readonly string[] }>>(
  feed: FeedWatch,
  items: readonly Item[],
): Item[] =>
  items.flatMap(item => {
    const email = feed.revise(item.email)
    if (email === item.email) return item
    return email ? { ...item, email, folders: computeEmailFolders(email) } : []
  })

/** Tells open pages of a change. Must be called right before the change is written. */
export const reviseOpenPages = (sync: SyncContext, emailId: string, revision: FeedRevision): void => {
  for (const revisions of sync.feedWatches) revisions.getOrInsert(emailId, []).push(revision)
}

/** Gives drafts the time of the request: one that is saved here while its page is on its way is newer than the page. */
export const stampDrafts = <Email extends ParsedEmail>(
  emails: readonly Email[],
  askedAt: number,
): readonly Email[] =>
  emails.map(email => (email.isDraft ? { ...email, cachedAt: new Date(askedAt).toISOString() } : email))

/**
 * Remembers the mail that the feed has reported in the last ten minutes, so that no older change is repeated over it.
 */
export const noteFeedNews = (
  { feedNews, now }: SyncContext,
  { startedAt }: Readonly<{ startedAt: number }>,
  { added, updated, deleted }: ChangesPage,
): void => {
  for (const [emailId, reportedAt] of feedNews)
    if (!isRecent(reportedAt, now(), FEED_NEWS_KEPT_MS)) feedNews.delete(emailId)
  for (const emailId of [...added.map(({ id }) => id), ...updated.map(update => update.emailId), ...deleted])
    feedNews.set(emailId, startedAt)
}
