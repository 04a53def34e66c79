// Marks mail as read when a to-do that was made from it is completed, together with the unread rest of its
// conversation. A failure here does not affect the to-do.

import { getLogger } from '#main/foundation/logger.ts'
import { findAccountOfMessage } from '#main/mail/mailbox/accounts/lookups.ts'
import { markReadBatchViaOps } from '#main/mail/mailbox/changes/batch-actions.ts'
import type { MailboxContext } from '#main/mail/mailbox/mailbox-context.ts'
import { isSettledAsGone } from '#main/mail/mailbox/reading/gone-messages.ts'
import { findEmail } from '#main/mail/mailbox/reading/open-email.ts'
import { getLocalThreadMembers } from '#main/mail/mailbox/reading/thread-members.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { messageOf } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'

/** The message that a to-do was made from. */
export type ReadFanOutItem = Readonly<{
  accountEmail: string
  messageId: string
  threadId?: string
  /** True when the user has completed the to-do some time ago, and has not seen later messages. */
  isLate?: boolean
}>

type ReadFanOutFailure = ReadFanOutItem & Readonly<{ code: string; reason: string }>

type AccountBatch = Readonly<{ account: Account; emailIds: Set<string>; sources: ReadFanOutItem[] }>

const TAG = '[ReadFanOut]'
const LOGGED_REASON_LENGTH = 120

const log = getLogger('main')

/** Does not wait for the servers: the queue repeats each change until it has worked. */
export const fanOutMarkRead = async (
  mailbox: MailboxContext,
  anchors: readonly ReadFanOutItem[],
): Promise<Readonly<{ failed: readonly ReadFanOutFailure[] }>> => {
  const failed: ReadFanOutFailure[] = []
  const batches = new Map<string, AccountBatch>()

  for (const anchor of anchors) {
    const account = findAccountOfMessage(mailbox, anchor)
    if (!account) {
      failed.push({ ...anchor, code: 'account_not_registered', reason: 'account_not_registered' })
      continue
    }
    try {
      const emailIds = await findEmailsOf(mailbox, account, anchor)
      const batch = batches.getOrInsertComputed(account.id, () => ({
        account,
        emailIds: new Set(),
        sources: [],
      }))
      for (const emailId of emailIds) batch.emailIds.add(emailId)
      if (!batch.sources.some(({ messageId }) => messageId === anchor.messageId)) batch.sources.push(anchor)
    } catch (error) {
      const [code, reason] = [codeOf(error), messageOf(error)]
      if (code === 'email_not_found')
        log.info(`${TAG} anchor_gone`, {
          messageId: anchor.messageId,
          code,
          reason: reason.slice(0, LOGGED_REASON_LENGTH),
        })
      failed.push({ ...anchor, code, reason })
    }
  }

  for (const { account, emailIds, sources } of batches.values()) {
    const items = [...emailIds].map(emailId => ({
      emailId,
      accountId: account.id,
      accountEmail: account.email,
    }))
    try {
      await markReadBatchViaOps(mailbox, { items, isRead: true })
    } catch (error) {
      const message = messageOf(error)
      log.warn(`${TAG} batch_mark_read_failed`, {
        accountId: shortHash(account.id),
        count: items.length,
        sources: sources.length,
        err: message,
      })
      const reason = `batch_mark_read_failed: ${message}`
      for (const { accountEmail, messageId } of sources)
        failed.push({ accountEmail, messageId, code: 'batch_mark_read_failed', reason })
    }
  }
  return { failed }
}

/** Returns the message itself, read or not, and the unread messages of its conversation that are on this device. */
const findEmailsOf = async (
  mailbox: MailboxContext,
  { id: accountId, email: accountEmail }: Account,
  { messageId, threadId: namedThreadId, isLate }: ReadFanOutItem,
): Promise<readonly string[]> => {
  const email = await findEmail(mailbox, { emailId: messageId, accountId, accountEmail })
  const threadId = email.threadId || namedThreadId
  if (!threadId) return [email.id]
  try {
    const members = await getLocalThreadMembers(mailbox, { accountId, threadId, headersOnly: true })
    const isUnseen = ({ date }: EmailRow) => isLate && Date.parse(date) > Date.parse(email.date)
    return [email.id, ...members.filter(row => row.unread && !isUnseen(row)).map(({ id }) => id)]
  } catch (error) {
    log.warn(`${TAG} thread_expand_failed threadId:${threadId}`, { err: error })
    return [email.id]
  }
}

const codeOf = (error: unknown): string => {
  if (isSettledAsGone(error)) return 'email_not_found'
  return (error instanceof MailApiError && error.code) || 'open_failed'
}
