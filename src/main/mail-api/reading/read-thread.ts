/*
 * Reads the messages of one conversation, over the direct IMAP path if that serves the account and
 * otherwise with a request to the backend. A backend answer has to pass the gates and the sign-in
 * check before it is unwrapped, and its entries are then parsed one by one. Both paths return the
 * same shape, but only a backend answer can declare its list of members complete.
 */
import { isLoggedOutAnswer } from '#main/foundation/http/logged-out.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { filledText, wireList } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { clearAuthFailures } from '../direct/auth-failure-gate.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { type FinishedRequest, unwrapAnswer } from '../transport/envelope.ts'
import { markUnreadUntrusted, parseEmailDetail, stripUntrustedHasAttachmentsFalse } from '../wire/message.ts'

export type ThreadParams = Readonly<{
  threadId: string
  accountId: string
  accountEmail: string
  folderId?: string | undefined
  /** Known members of the conversation. They save an IMAP server the search. */
  memberIds?: readonly string[] | undefined
  /**
   * Members whose text is known. Of such IMAP messages only the headers and marks are read, and the answer
   * does not list their files, whose sizes these do not tell.
   */
  storedIds?: readonly string[] | undefined
  source?: 'thread_expand' | 'body_prefetch' | 'open_email' | undefined
}>

export type ThreadMembers = Readonly<{
  messages: readonly EmailRow[]
  threadId: string
  /** True when these are all members, so that cached ones missing here may be deleted. */
  authoritativeRawMembership: boolean
}>

const ACTION = 'getThreadMessages'

const log = getLogger('main')

export const threadReads = ({ transport, gates, direct }: MailApi) => ({
  /** Returns every member of a conversation, with its body. */
  async getThreadMessages(params: ThreadParams): Promise<ThreadMembers> {
    // Without a `source` the read counts as `thread_expand`, and so as one in the foreground.
    const { threadId, accountId, folderId, memberIds, storedIds, source = 'thread_expand' } = params
    const isPrefetch = source === 'body_prefetch'
    // A falsy result means that the direct path did not serve the read, and the backend is asked
    // instead. A rejection is not caught here, so it reaches the caller without a backend request.
    const served = await direct._direct(accountId, ACTION, imap =>
      imap.thread(threadId, undefined, isPrefetch ? 'prefetch' : 'foreground', memberIds, storedIds),
    )
    if (served) {
      const members = await Promise.all(served.value.map(email => direct.calendar.enrich(email)))
      // Stored members lose the `attachments` key itself instead of getting an empty list, which
      // would read as "no files". With `storedIds` of ['a'] and members a and b, only b keeps the
      // key.
      const messages = members.map(({ attachments, ...email }) =>
        storedIds?.includes(email.id) ? email : { ...email, attachments },
      )
      return { messages, threadId, authoritativeRawMembership: false }
    }

    // Only a prefetch stops at a blocked account. A foreground read still goes out, and its
    // success lifts the block further down.
    if (isPrefetch) gates._assertNotAuthBlocked(accountId, ACTION)
    log.debug(`[MailApi] ${ACTION} ->`, {
      threadId,
      accountId: shortHash(accountId),
      folderId,
      memberIds: memberIds?.length ?? 0,
      source,
    })
    const client = await transport.post(ACTION, '/api/vu-zodar/mailbox/thread/messages', bodyOf(params))
    if (isPrefetch) gates._assertOk5xx(client, ACTION)
    gates._assertNotThrottled(client, ACTION)
    gates._assertAccountAuthHealthy(client, accountId, ACTION)
    // This has to follow the account gate: it reports every 401 that reaches it as an ended
    // session, even one that concerns the mail account alone.
    assertSignedIn(client)
    const answer = unwrapAnswer(client, ACTION)
    // Reached only when all checks have passed, so a refused read does not reset the failures.
    clearAuthFailures(accountId)

    const messages = parseThreadMembers(answer.messages, accountId)
    log.info(`[MailApi] ${ACTION} <-`, { threadId, count: messages.length, source, http: `#${client.logId}` })
    return {
      messages,
      threadId: filledText(answer.thread_id) ?? threadId,
      authoritativeRawMembership: isRawThreadMembershipAuthoritative(
        accountId,
        answer.authoritative_raw_membership,
      ),
    }
  },
})

/**
 * Entries that cannot be parsed are dropped and do not fail the whole conversation: of three
 * entries with one unreadable, two members come back.
 */
export const parseThreadMembers = (entries: unknown, accountId: string | undefined): readonly EmailRow[] =>
  wireList(entries)
    .flatMap(entry => parseEmailDetail(entry, accountId) ?? [])
    .map(member => markUnreadUntrusted(stripUntrustedHasAttachmentsFalse(member)))

/** IMAP has no conversations, and a search for the members may miss some. */
export const isRawThreadMembershipAuthoritative = (accountId: string | undefined, flag: unknown): boolean =>
  flag === true && !isImapAccountId(accountId)

const bodyOf = ({ threadId, accountId, accountEmail, folderId, memberIds = [] }: ThreadParams) => ({
  thread_id: threadId,
  account_id: accountId,
  email: accountEmail,
  ...(isImapAccountId(accountId) && {
    platform: 'imap',
    member_ids: memberIds.length > 0 ? memberIds : undefined,
  }),
  folder_id: folderId || undefined,
})

const assertSignedIn = ({ status, data }: FinishedRequest): void => {
  const verdict = { code: 'session_unauthorized', retryable: false }
  if (status === 401)
    throw new MailApiError({ ...verdict, message: `${ACTION}: session unauthorized`, httpStatus: 401 })
  // An ended session can also arrive without a 401, in the body of the answer. The error then has
  // the status -2 and no `httpStatus`.
  if (isLoggedOutAnswer(data))
    throw new MailApiError({ ...verdict, message: `${ACTION}: session not logged in`, status: -2 })
}
