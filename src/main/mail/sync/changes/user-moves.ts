// Remembers where the user has just moved mail. Outlook mail lies in one folder: what its server has said before it
// knew of the move would take the mail back, and no change feed covers the folders that the user has created. IMAP mail
// can leave its new folder again before the feed of that folder has seen it.

import { isRecent } from '#main/foundation/clock.ts'
import { _log } from '../sync-events.ts'
import type { FolderRef, SyncContext } from '../sync-types.ts'
import { reviseOpenPages } from './feed-watch.ts'

/** Longer than any run of the change feed takes. */
const MOVES_KEPT_MS = 10 * 60_000

/** Must be called right before the cache is changed. */
export const noteUserMove = (sync: SyncContext, emailIds: readonly string[], folderId: string): void => {
  const { userMoves, heldDepartures, now } = sync
  for (const [emailId, { movedAt }] of userMoves)
    if (!isRecent(movedAt, now(), MOVES_KEPT_MS)) userMoves.delete(emailId)
  for (const emailId of emailIds) {
    userMoves.set(emailId, { folderId, movedAt: now() })
    heldDepartures.delete(emailId)
    reviseOpenPages(sync, emailId, email => ({ ...email, folderId }))
  }
}

/**
 * Files a message where the user has moved it since `askedAt`, the time of the request that has brought it. Must be
 * called right before the write.
 */
export const applyUserMove = <Email extends Readonly<{ id: string; folderId: string }>>(
  { userMoves }: SyncContext,
  askedAt: number,
  email: Email,
): Email => {
  const move = userMoves.get(email.id)
  return move && move.movedAt >= askedAt ? { ...email, folderId: move.folderId } : email
}

/**
 * Whether a move of the user is taking the mail out of its only folder. The server has it where it goes, and the cache
 * follows with the server's answer.
 */
export const isBeingMoved = async (
  { storage }: SyncContext,
  emailId: string,
  { accountId, folderId }: FolderRef,
): Promise<boolean> =>
  (await storage.isLastFolderOfEmail(emailId, accountId, folderId)) &&
  (await storage.listEmailsTakenElsewhere([{ emailId, accountId, folderId }], folderId)).length > 0

/**
 * Takes the mail that `isBeingMoved` has kept, and that no answer has moved since. The feed no longer reports it, and
 * when the move was refused, the mail is gone.
 */
export const takeHeldDepartures = (
  { heldDepartures }: SyncContext,
  accountId: string,
  folderId: string | undefined,
): readonly string[] => takeMailOf(heldDepartures, accountId, folderId)

/**
 * Finds the mail that the user had moved into this IMAP folder, and that another device has moved on since. The feed
 * reports only the departure of mail that it has listed before.
 */
export const takeUnlistedDepartures = async (
  sync: SyncContext,
  accountId: string,
  folderId: string | undefined,
  listedIds: ReadonlySet<string>,
): Promise<readonly string[]> => {
  // The backend is not asked, because it would look for each message by itself.
  if (!folderId || !sync.emailApi.usesNativeMail(accountId)) return []
  const unlistedIds = takeMailOf(sync.imapArrivals, accountId, folderId).filter(id => !listedIds.has(id))
  if (unlistedIds.length === 0) return []
  try {
    return await sync.emailApi.confirmAbsentFromFolder(accountId, folderId, unlistedIds)
  } catch (error) {
    for (const id of unlistedIds) sync.imapArrivals.set(id, { accountId, folderId })
    _log(sync, 'debug', 'moved mail not looked up', { accountId, reason: error })
    return []
  }
}

const takeMailOf = (
  places: Map<string, FolderRef>,
  accountId: string,
  folderId: string | undefined,
): readonly string[] => {
  const taken = [...places].filter(
    ([, place]) => place.accountId === accountId && place.folderId === folderId,
  )
  return taken.map(([emailId]) => {
    places.delete(emailId)
    return emailId
  })
}
