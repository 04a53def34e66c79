// Handles the click on a message: opens it together with its conversation.

import { getLogger } from '#main/foundation/logger.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isRecord } from '#shared/outside-values.ts'
import { omitUndefined, wireNumber } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { EmailOpenResponse, EmailRow, ThreadMetadata } from '#shared/types/email.ts'
import { currentImapThreadMember } from '../actions/imap-members.ts'
import { clearAuthFailures } from '../direct/auth-failure-gate.ts'
import { classifyImapFailure } from '../direct/classify-failure.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import { parseEmailDetail } from '../wire/message.ts'
import type { messageReads } from './read-message.ts'
import {
  isRawThreadMembershipAuthoritative,
  parseThreadMembers,
  type ThreadMembers,
  type threadReads,
} from './read-thread.ts'

export type OpenEmailParams = Readonly<{
  emailId: string
  accountEmail: string
  accountId?: string | undefined
  threadId?: string | undefined
  folderId?: string | undefined
  folderWellKnownName?: string | undefined
  /** Default is true. */
  conversationView?: boolean | undefined
  /** IMAP only: the cached members of the conversation. */
  memberIds?: readonly string[] | undefined
  /** IMAP only: the members whose text is cached. */
  storedIds?: readonly string[] | undefined
  /** IMAP only: the Message-ID, which finds the message again after a move. */
  rfcMessageId?: string | null | undefined
  /** IMAP only: the cached message, if it has its body. */
  stored?: EmailRow | undefined
}>

/** The server's counts do not name their conversation. */
type OpenedMessage = Omit<EmailOpenResponse, 'threadMetadata'> &
  Readonly<{ threadMetadata: Pick<ThreadMetadata, 'messageCount' | 'unreadCount' | 'hasDraft'> | null }>

/**
 * The IMAP path needs the account for each of its reads, so the id is required here.
 */
type ImapOpenParams = OpenEmailParams & Readonly<{ accountId: string }>

/**
 * Used by the IMAP path alone, which combines conversation and message reads. The backend path
 * sends one request of its own.
 */
type Reads = ReturnType<typeof messageReads> & ReturnType<typeof threadReads>

const ACTION = 'openEmail'
/**
 * Ids are cut to their last 20 characters in the warning about a moved message.
 */
const LOGGED_ID_LENGTH = 20
/**
 * Only these codes start the search for a moved copy. The element type is `unknown` so that
 * `includes` accepts a code that is undefined or any other string.
 */
const IMAP_GONE_CODES: readonly unknown[] = ['not_found', 'email_not_found', 'history_expired']

const log = getLogger('main')

export const messageOpening = (api: MailApi, reads: Reads) => ({
  openEmail({ accountId = '', ...params }: OpenEmailParams): Promise<OpenedMessage> {
    // For IMAP the result is assembled here from separate reads, while the backend returns the
    // message and its conversation in one answer.
    return isImapAccountId(accountId)
      ? openImapMessage(reads, { ...params, accountId })
      : openOnBackend(api, { ...params, accountId: accountId || undefined })
  },
})

const openOnBackend = async (
  { transport, gates }: MailApi,
  params: OpenEmailParams,
): Promise<OpenedMessage> => {
  const { emailId, accountId, folderId, threadId, conversationView = true } = params
  // Stands before the request, so a message already known to be gone is not asked for again.
  gates._assertMessageNotGone(params, 'open')
  log.debug(`[MailApi] ${ACTION} ->`, {
    emailId,
    accountId: shortHash(accountId),
    folderId,
    threadId,
    conversationView,
  })
  const client = await transport.post(ACTION, '/api/vu-zodar/emails/open', {
    email_id: emailId,
    email: params.accountEmail,
    conversation_view: conversationView,
    account_id: accountId,
    thread_id: threadId || undefined,
    folder_id: folderId || undefined,
    folder_well_known_name: params.folderWellKnownName || undefined,
  })
  gates._assertNotThrottled(client, ACTION)
  // The account check needs an id to attribute a failure to, so it is skipped when the caller gave
  // none.
  if (accountId) gates._assertAccountAuthHealthy(client, accountId, ACTION)
  gates._assertStaleResource(client, ACTION)
  const answer = unwrapAnswer(client, ACTION)
  clearAuthFailures(accountId)

  // An answer can pass all checks and still hold no readable message. That is an error here,
  // because the result must have an `email`.
  const email = parseEmailDetail(answer.email, accountId)
  if (!email) throw new MailApiError({ message: `${ACTION}: server response missing email field` })
  const isThread = answer.is_thread === true
  // Null means that the server sent no list, which differs from an empty list of members.
  const threadMessages = Array.isArray(answer.thread_messages)
    ? parseThreadMembers(answer.thread_messages, accountId)
    : null
  log.info(`[MailApi] ${ACTION} <-`, {
    emailId,
    unread: Number(email.unread),
    isStarred: Number(email.isStarred),
    isThread: isThread ? 'yes' : 'no',
    threadCount: threadMessages?.length ?? 0,
  })
  return {
    email,
    isThread,
    threadMessages,
    threadMetadata: parseThreadCounts(answer.thread_metadata),
    authoritativeRawMembership: isRawThreadMembershipAuthoritative(
      accountId,
      answer.authoritative_raw_membership,
    ),
  }
}

/** This is the only record that the backend sends in camel case. */
const parseThreadCounts = (value: unknown): OpenedMessage['threadMetadata'] =>
  isRecord(value)
    ? {
        messageCount: wireNumber(value.messageCount),
        unreadCount: wireNumber(value.unreadCount),
        hasDraft: value.hasDraft === true,
      }
    : null

/**
 * Reads the conversation first, because it usually already holds the clicked message. If it does
 * not, the message is read alone. When that fails too, the conversation serves a second time, to
 * find the message without its text or a copy that has moved.
 */
const openImapMessage = async (reads: Reads, params: ImapOpenParams): Promise<OpenedMessage> => {
  const { emailId, accountId, accountEmail, folderId, folderWellKnownName, rfcMessageId } = params
  const { conversationView = true } = params
  const shownThread = conversationView ? await readThreadContext(reads, params) : null
  // The conversation can arrive without the clicked message, for example after a move. The single
  // read below then decides.
  const clicked = shownThread?.messages.find(({ id }) => id === emailId)
  if (shownThread && clicked) {
    const email = await readOmittedText(reads, params, clicked)
    // Puts the completed message back into the list, so that `email` and its entry among the
    // members are the same object.
    const messages = shownThread.messages.map(member => (member === clicked ? email : member))
    return _imapThreadOpenResult(email, { ...shownThread, messages })
  }

  try {
    return _imapSingleOpenResult(
      await reads.readEmail({ emailId, accountEmail, accountId, folderId, folderWellKnownName }),
    )
  } catch (error) {
    // Other kinds of failure say nothing about this message, so they reach the caller without a
    // search.
    if (classifyImapFailure(error).status !== 'server_error') throw error
    // With the conversation view on, the earlier result is reused even when it is null, so a
    // failed read is not repeated. With it off, the conversation is read only now, for the search.
    const thread = conversationView ? shownThread : await readThreadContext(reads, params)
    // The attachments of a message can still be opened when its body cannot be decoded.
    const textless = thread?.messages.find(({ id }) => id === emailId)
    // Can only match with the conversation view off, since otherwise a member with this id would
    // already have been returned above.
    if (textless) return _imapSingleOpenResult(textless)
    // Without one of the gone codes the message may still be in its place, and opening another
    // copy would hide the real error. A match also implies that `thread` is set, which the return
    // below relies on.
    const moved =
      thread && _isImapMessageGone(error) && currentImapThreadMember(thread.messages, rfcMessageId)
    if (!moved) throw error
    log.warn(`[MailApi] ${ACTION} IMAP ref stale; opened the moved copy`, {
      accountId: shortHash(accountId),
      requested: emailId.slice(-LOGGED_ID_LENGTH),
      found: moved.id.slice(-LOGGED_ID_LENGTH),
      matchedBy: rfcMessageId ? 'message_id' : 'newest',
    })
    // `stored` belongs to the requested id. Without a Message-ID the copy is only the newest
    // member and may be a different message, so its own text is read instead of the cached one.
    const email = await readOmittedText(reads, { ...params, stored: undefined }, moved)
    return conversationView ? _imapThreadOpenResult(email, thread) : _imapSingleOpenResult(email)
  }
}

/**
 * The conversation lacks the bodies of some large messages. A stored body never changes, so it is not read
 * again.
 */
const readOmittedText = async (
  reads: Reads,
  { accountId, accountEmail, stored }: ImapOpenParams,
  member: EmailRow,
): Promise<EmailRow> => {
  // One of the two bodies is enough. A message that has only HTML is complete and is not read
  // again.
  if (member.textBody !== undefined || member.htmlBody !== undefined) return member
  // Marks and folder come from the fresh member, and only the content comes from the cache.
  if (stored) return { ...member, ...contentOf(stored) }
  try {
    // The folder is the member's own, not that of the clicked message, since a conversation can
    // span several folders.
    const { id: emailId, folderId } = member
    return await reads.readEmail({ emailId, accountEmail, accountId, folderId: folderId || undefined })
  } catch (error) {
    // The attachments of a message can still be opened when its body cannot be decoded.
    if (classifyImapFailure(error).status === 'server_error') return member
    throw error
  }
}

/**
 * Undefined fields must be left out, because spreading them would erase the member's values. A
 * member with the snippet "Hi" keeps it when the cached message has none.
 */
const contentOf = (email: EmailRow) => {
  const { snippet, textBody, htmlBody, attachments, calendarData, calendarInvitation } = email
  return omitUndefined({ snippet, textBody, htmlBody, attachments, calendarData, calendarInvitation })
}

/**
 * Returns null when there is no conversation or it cannot be read, since the message alone may still open.
 */
const readThreadContext = async (
  reads: Reads,
  { threadId, accountId, accountEmail, folderId, memberIds, storedIds }: ImapOpenParams,
): Promise<ThreadMembers | null> => {
  // Without a thread id there is nothing to ask for, so no read is made and no warning is logged.
  if (!threadId) return null
  try {
    const source = 'open_email'
    const thread = { threadId, accountId, accountEmail, folderId, memberIds, storedIds, source } as const
    return await reads.getThreadMessages(thread)
  } catch (error) {
    log.warn(`[MailApi] ${ACTION} IMAP thread context failed; falling back to message read`, {
      accountId: shortHash(accountId),
      reason: error,
    })
    return null
  }
}

const _isImapMessageGone = (error: unknown): boolean =>
  error instanceof MailApiError && IMAP_GONE_CODES.includes(error.code)

/**
 * The counts are derived from the members: three members, two of them unread and one a draft, give
 * 3, 2 and true. A single member gives `isThread` false, but is still listed in `threadMessages`.
 */
const _imapThreadOpenResult = (
  email: EmailRow,
  { messages, authoritativeRawMembership }: ThreadMembers,
): OpenedMessage => ({
  email,
  isThread: messages.length > 1,
  threadMessages: messages,
  threadMetadata: {
    messageCount: messages.length,
    unreadCount: messages.filter(({ unread }) => unread).length,
    hasDraft: messages.some(({ isDraft }) => isDraft),
  },
  authoritativeRawMembership,
})

/**
 * The null list and the false flag tell the caller that nothing was learned about the
 * conversation, so its known members must not be replaced on this basis.
 */
const _imapSingleOpenResult = (email: EmailRow): OpenedMessage => ({
  email,
  isThread: false,
  threadMessages: null,
  threadMetadata: null,
  authoritativeRawMembership: false,
})
