// Deletes a cached message when a read learns that the server no longer has it.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { isAuthBlockErrorCode } from '#main/mail-api/direct/auth-failure-gate.ts'
import { isGroupRead, type ReadTarget } from '#main/mail-api/gates/message-gates.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isGroupEmail } from '#shared/mail/folder-ids.ts'
import { IMAP_MESSAGE_REF_PREFIX } from '#shared/mail/message-ids.ts'
import type { MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { shortenEmailId } from './cached-messages.ts'

type FailedRead = Readonly<{
  action: 'openEmail' | 'readEmail' | 'silent_refresh'
  target: ReadTarget
  isCurrent: MailboxLease
}>

/**
 * Whether the error proves that the message is gone. A general failure of the server never does: the change feed
 * removes such a message later.
 */
export const _isEmailGoneError = (error: unknown): boolean => {
  if (error instanceof VURaziError) return error.status === 404
  if (!(error instanceof MailApiError) || isAuthBlockErrorCode(error.code)) return false
  // Only the id that the agent has used for the message has expired.
  if (error.code === 'message_handle_expired') return false
  return error.code === 'email_not_found' || error.code === 'message_not_found' || error.httpStatus === 404
}

/** Like `_isEmailGoneError`, for the error of a read that has passed `settleFailedRead`. */
export const isSettledAsGone = (error: unknown): boolean =>
  _isEmailGoneError(error) || (error instanceof MailApiError && error.code === 'email-gone')

/** Deletes the message when the failure proves it gone. Returns the error for the reader. */
export const settleFailedRead = async (
  mailbox: MailboxContext,
  read: FailedRead,
  error: unknown,
): Promise<unknown> => {
  if (!_isEmailGoneError(error)) return error
  const { action, target, isCurrent } = read
  const refusal = `local delete refused email_id:${shortenEmailId(target.emailId)}`
  if (_isImapMessage(target)) {
    mailbox.log.warn(`${action} IMAP 404 — ${refusal}`)
    return error
  }
  try {
    if (await _isGroupRowFor(mailbox, target)) {
      mailbox.log.warn(`${action} 404 on group post — ${refusal}`)
      return new MailApiError({ message: `${action}: group post unavailable`, code: 'group-open-failed' })
    }
    // The unsaved text of a draft exists nowhere else.
    const isDraftBeingEdited = await mailbox.storage?.isDraftBeingEdited(target.emailId)
    if (!isDraftBeingEdited && isCurrent())
      await mailbox.syncManager?.hardDeleteEmail(target.emailId, target.accountId ?? null)
  } catch (failure) {
    mailbox.log.warn(`${action} email-gone hardDelete failed`, { id: target.emailId, reason: failure })
  }
  return new MailApiError({ message: `${action}: email no longer exists`, code: 'email-gone' })
}

/**
 * Whether this is an IMAP message. Its id changes with every move, so one that is missing says little about the
 * message.
 */
const _isImapMessage = ({ accountId, emailId }: ReadTarget): boolean =>
  isImapAccountId(accountId) || emailId.startsWith(IMAP_MESSAGE_REF_PREFIX)

/** Whether this is a group's post, which may be missing for one request and still be there. */
const _isGroupRowFor = async ({ storage }: MailboxContext, target: ReadTarget): Promise<boolean> => {
  if (isGroupRead(target)) return true
  const email = await storage?.getEmail(target.emailId)
  if (!storage || !email) return false
  return isGroupEmail({ ...email, folders: await storage.getFoldersForEmail(email.id) })
}
