import { isSnoozeEnabled } from '#shared/mail/snooze.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _requireOps } from '../require-ops.ts'

type FiledEmail = Readonly<{ emailId: string; accountId: string; folderId: string }>

/**
 * Selects the mail that an undo has to move back: without messages whose move had not left the device, or that are back
 * already.
 */
export const listMovedMail = async <Item extends FiledEmail>(
  mailbox: MailboxContext,
  items: readonly Item[],
  targetFolderId: string,
): Promise<readonly Item[]> => {
  const places = listPlaces(mailbox, items)
  const returned = await _requireOps(mailbox).cancelUnsentMoves(places, targetFolderId)
  return items.filter((_, index) => !returned.has(places[index]?.emailId ?? ''))
}

/**
 * Selects the messages that may still be moved, of those that the user has seen in these folders some time ago. What
 * was deleted, snoozed or filed elsewhere since is to stay where it is.
 */
export const listRemainingMail = async <Item extends FiledEmail>(
  mailbox: MailboxContext,
  items: readonly Item[],
  targetFolderId: string,
): Promise<readonly Item[]> => {
  const { storage } = mailbox
  const places = listPlaces(mailbox, items)
  const taken = new Set(await storage?.listEmailsTakenElsewhere(places, targetFolderId))
  if (await isSnoozeEnabled())
    for (const { accountId, emailId } of places)
      if (await storage?.isSnoozedByEmail(accountId, emailId)) taken.add(emailId)
  return items.filter((_, index) => !taken.has(places[index]?.emailId ?? ''))
}

const listPlaces = (mailbox: MailboxContext, items: readonly FiledEmail[]): readonly FiledEmail[] => {
  const { movedIds } = _requireOps(mailbox)
  return items.map(({ emailId, accountId, folderId }) => ({
    emailId: movedIds.resolve(emailId),
    accountId,
    folderId,
  }))
}
