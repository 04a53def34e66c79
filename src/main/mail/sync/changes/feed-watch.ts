// The change feed tells each change once. A page of a folder that was on its way meanwhile would write the older state
// over it, so the page first takes in what the feed has told since its request.

import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { computeEmailFolders } from '../cache/email-folders.ts'
import type { FeedRevision, SyncContext } from '../sync-types.ts'

export type FeedWatch = Disposable &
  Readonly<{
    /** The same record when the feed has not named it. Nothing may be awaited between this and the write. */
    revise: FeedRevision
  }>

/** Begins before the page is requested. */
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

/** What the feed has named lies where the feed says. */
export const reviseItems = <Item extends Readonly<{ email: ParsedEmail; folders: readonly string[] }>>(
  feed: FeedWatch,
  items: readonly Item[],
): Item[] =>
  items.flatMap(item => {
    const email = feed.revise(item.email)
    if (email === item.email) return item
    return email ? { ...item, email, folders: computeEmailFolders(email) } : []
  })

/** Right before the feed writes its change. */
export const reviseOpenPages = (sync: SyncContext, emailId: string, revision: FeedRevision): void => {
  for (const revisions of sync.feedWatches) revisions.getOrInsert(emailId, []).push(revision)
}
