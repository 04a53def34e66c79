// Keeps the server's mail from undoing snoozes. The server knows nothing of them and keeps naming the Inbox, which
// would bring a snoozed conversation back, and put a returned one at its old date. None of these guards fails.

import { isSnoozeEnabledSync } from '#shared/mail/snooze.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { _resolveInboxFolderId } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'

type FiledEmail = Readonly<{ email: EmailRow; folders: readonly string[] }>

/**
 * Returns the folders with which the message is to be written. An empty list, for a member of a snoozed conversation,
 * leaves it where it is.
 */
export const _routeSingleRowInboxHint = async (
  mailbox: MailboxContext,
  { accountId, threadId }: Pick<EmailRow, 'accountId' | 'threadId'>,
): Promise<readonly [] | undefined> =>
  (await selectSnoozedThreads(mailbox, accountId, [threadId])).size > 0 ? [] : undefined

export const _stripInboxHintForSnoozed = async (
  mailbox: MailboxContext,
  accountId: string,
  pairs: readonly FiledEmail[],
): Promise<readonly FiledEmail[]> => {
  const threadIds = pairs.map(({ email }) => email.threadId)
  const snoozed = await selectSnoozedThreads(mailbox, accountId, threadIds)
  const inboxId = _resolveInboxFolderId(mailbox, accountId)
  const isAffected = ({ email, folders }: FiledEmail) =>
    snoozed.has(email.threadId) && folders.includes(inboxId)
  const rows = pairs.filter(isAffected).length
  if (rows === 0) return pairs
  mailbox.log.info('snooze inbox hint stripped', { accountId, threads: snoozed.size, rows })
  return pairs.map(pair =>
    isAffected(pair) ? { ...pair, folders: pair.folders.filter(id => id !== inboxId) } : pair,
  )
}

/** Must be called after a write that has filed mail as the server says, without asking for snoozes first. */
export const reassertSnoozeHides = async (mailbox: MailboxContext, accountId: string): Promise<void> => {
  try {
    await mailbox.storage?.reapplySnoozeHides(accountId, _resolveInboxFolderId(mailbox, accountId))
  } catch (error) {
    mailbox.log.warn('snooze hide reassert failed', { accountId, reason: error })
  }
}

/** Must be called after every write that may have filed mail in the Inbox. `context` names that write in the log. */
export const _reassertResurfaceFloors = async (
  mailbox: MailboxContext,
  accountId: string,
  context: string,
): Promise<void> => {
  const { storage, log } = mailbox
  if (!storage) return
  const where = { context, accountId }
  try {
    const moved = await storage.reapplyResurfaceSortFloors(
      accountId,
      _resolveInboxFolderId(mailbox, accountId),
    )
    if (moved.length > 0) log.info('resurface sort floor reasserted', { ...where, threads: moved.length })
  } catch (error) {
    log.warn('resurface sort floor reassert failed', { ...where, reason: error })
  }
}

/**
 * Gives the messages of a server's page the sort times that the cache would give them. A later reply keeps its own
 * time.
 */
export const _stampResurfaceListSortTs = async (
  { storage, log }: MailboxContext,
  accountId: string,
  emails: readonly EmailRow[],
): Promise<readonly EmailRow[]> => {
  if (!storage || emails.length === 0) return emails
  try {
    const pins = await storage.listResurfaceSortPins(accountId)
    const pinByThread = new Map(pins.map(pin => [pin.threadId, Date.parse(pin.effectiveSortAt)]))
    return emails.map(email => {
      const pin = pinByThread.get(email.threadId ?? '')
      return pin ? { ...email, listSortTs: Math.max(Date.parse(email.date) || pin, pin) } : email
    })
  } catch (error) {
    log.warn('resurface listSortTs stamp failed', { accountId, reason: error })
    return emails
  }
}

/** Selects the snoozed conversations. None when the database cannot tell. */
const selectSnoozedThreads = async (
  { storage, log }: MailboxContext,
  accountId: string,
  threadIds: readonly (string | null)[],
): Promise<ReadonlySet<string | null>> => {
  const snoozed = new Set<string>()
  if (!storage || !accountId || !isSnoozeEnabledSync()) return snoozed
  try {
    for (const threadId of new Set(threadIds))
      if (threadId && (await storage.isThreadSnoozed(accountId, threadId))) snoozed.add(threadId)
    return snoozed
  } catch (error) {
    log.warn('snooze lookup failed', { accountId, reason: error })
    return new Set()
  }
}
