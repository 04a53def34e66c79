// What opening and reading a message have in common: how they read and write the cache.

import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { LogFacts } from '#shared/types/log.ts'
import type { MailboxContext } from '../mailbox-context.ts'

const LOGGED_ID_LENGTH = 20
const LOGGED_REASON_LENGTH = 120

/** Must be given to every write of a server's answer: its copy of a draft may be older than the user's text. */
export const FROM_SERVER = { skipsEditedDraft: true } as const

export const hasBody = ({ htmlBody, textBody }: EmailRow): boolean => Boolean(htmlBody || textBody)

/**
 * Whether the cached text can be shown. That includes a draft whose text the user has deleted, while its server still
 * has an older one.
 */
export const hasPresentBody = async ({ storage }: MailboxContext, email: EmailRow): Promise<boolean> =>
  hasBody(email) || (email.isDraft && (await storage?.hasPendingDraft(email.id)) === true)

/**
 * Whether a stored message without a body is known to have none. Of a large IMAP message the text was only left out:
 * where there is none, an empty one is stored. An invitation comes together with the text.
 */
export const isKnownTextless = ({
  accountId,
  calendarInvitation,
  hasFullBody,
  textBody,
}: EmailRow): boolean =>
  Boolean(isImapAccountId(accountId) ? calendarInvitation || textBody === '' : hasFullBody)

/**
 * Whether the server has just read the message, and found no text. An IMAP message whose text was left out has no such
 * field.
 */
export const isReadTextless = (email: EmailRow): boolean =>
  !hasBody(email) && (email.textBody === null || !isImapAccountId(email.accountId))

/**
 * Stores the body as the server has given it. That there is none is noted too, or the message would not open without a
 * network.
 */
export const writeServerBody = async (
  { cache, storage }: MailboxContext,
  emailId: string,
  email: EmailRow,
): Promise<void> => {
  await Promise.all([
    cache?.setEmailBodyWithPersist(emailId, email, FROM_SERVER),
    isReadTextless(email) && storage?.upsertBodyForPrefetch(emailId, null, ''),
  ])
}

/** Finds a folder of the message. A row that is read by its id names none, but an IMAP server has to be told one. */
export const findCachedFolderId = async (
  { cache }: MailboxContext,
  emailId: string,
): Promise<string | undefined> => (await cache?.describeEmail(emailId))?.folderIds[0]

/** Throws, because the temporary id of a draft means nothing to the server. */
export const refuseUnsyncedDraft = ({ log }: MailboxContext, action: string, emailId: string): never => {
  log.warn(`${action} skipped server read for unsynced draft`, { emailId })
  throw new MailApiError({ message: `${action}: draft not yet synced to server`, code: 'draft-not-synced' })
}

/** Keeps the end of an id, where the ids of one account differ. */
export const shortenEmailId = (emailId: string): string => emailId.slice(-LOGGED_ID_LENGTH)

export const formatRefreshFailure = (emailId: string, error: unknown): LogFacts => ({
  emailId: shortenEmailId(emailId),
  reason: messageOf(error).slice(0, LOGGED_REASON_LENGTH),
})
