// Opens a message when it is clicked. One that is cached with its body opens at once, and the server is asked
// afterwards.

import type { OpenEmailParams } from '#main/mail-api/reading/open-message.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { canonicalImapRfcThreadId } from '#shared/mail/imap-thread-ids.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import type { EmailOpenResponse, EmailRow } from '#shared/types/email.ts'
import type { OpenEmailQuery } from '#shared/types/reading.ts'
import { computeEmailFolders } from '../../sync/cache/email-folders.ts'
import { watchFeed } from '../../sync/changes/feed-watch.ts'
import { captureAccountCacheLease, type MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import {
  FROM_SERVER,
  findCachedFolderId,
  formatRefreshFailure,
  hasBody,
  hasPresentBody,
  isKnownTextless,
  isReadTextless,
  refuseUnsyncedDraft,
  writeServerBody,
} from './cached-messages.ts'
import { isSettledAsGone, settleFailedRead } from './gone-messages.ts'
import { keepLaterAnswer } from './invitations.ts'
import { followMove } from './moved-mail.ts'
import { _scheduleSilentRefresh } from './silent-refresh.ts'
import { _reassertResurfaceFloors, _routeSingleRowInboxHint } from './snooze-guards.ts'
import { assignStoredThreads } from './stored-threads.ts'
import { _imapThreadMemberIds, getLocalThreadMembers } from './thread-members.ts'
import {
  _reconcileThreadMembership,
  announceMemberFolders,
  type ServerRead,
  updateFromFeedNews,
  writeThreadMembers,
} from './thread-writes.ts'

export type OpenParams = OpenEmailQuery & Readonly<{ accountEmail: string }>

/** Fails with the codes "draft-not-synced", "email-gone" and "group-open-failed", or with the error of the mail API. */
export const openEmail = async (mailbox: MailboxContext, asked: OpenParams): Promise<EmailOpenResponse> => {
  const params = followMove(mailbox, asked)
  const { emailId, accountId } = params
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const cached = await mailbox.cache?.getEmail(emailId)
  if (isClientTempEmailId(emailId))
    return cached
      ? _buildLocalOpenResponse(mailbox, cached, params)
      : refuseUnsyncedDraft(mailbox, 'openEmail', emailId)
  if (!cached || !(await hasPresentBody(mailbox, cached))) {
    const open = isImapAccountId(accountId) ? openBeforeConversation : _performOpenEmailNetwork
    return open(mailbox, params, isCurrent).catch(error => {
      if (!cached || !isKnownTextless(cached) || !isCurrent() || isSettledAsGone(error)) throw error
      return _buildLocalOpenResponse(mailbox, cached, params)
    })
  }

  refreshInBackground(mailbox, params, isCurrent)
  return _buildLocalOpenResponse(mailbox, cached, params)
}

/**
 * Finds a message for a change, which needs no text: a server is asked only for a message that the device does not
 * know.
 */
export const findEmail = async (mailbox: MailboxContext, params: OpenParams): Promise<EmailRow> =>
  (await mailbox.cache?.getEmail(params.emailId)) ?? (await openEmail(mailbox, params)).email

/**
 * Opens the message alone, and reads its conversation afterwards. For that, every folder of an IMAP server is searched,
 * and the text does not wait for it.
 */
const openBeforeConversation = async (
  mailbox: MailboxContext,
  params: OpenParams,
  isCurrent: MailboxLease,
): Promise<EmailOpenResponse> => {
  const alone = { ...params, conversationView: false }
  const { email } = await _performOpenEmailNetwork(mailbox, alone, isCurrent)
  if (params.conversationView !== false) refreshInBackground(mailbox, params, isCurrent)
  return _buildLocalOpenResponse(mailbox, email, params)
}

const refreshInBackground = (mailbox: MailboxContext, params: OpenParams, isCurrent: MailboxLease): void => {
  if (isCurrent())
    _scheduleSilentRefresh(mailbox.silentRefreshes, params.accountId, () =>
      _refreshOpenSilently(mailbox, params, isCurrent),
    )
}

const _buildLocalOpenResponse = async (
  mailbox: MailboxContext,
  email: EmailRow,
  params: OpenParams,
): Promise<EmailOpenResponse> => {
  const { accountId } = params
  const namedId = params.threadId || email.threadId
  const threadId =
    namedId && isImapAccountId(accountId) ? canonicalImapRfcThreadId(namedId, accountId) : namedId
  const members = threadId
    ? await getLocalThreadMembers(mailbox, { ...params, threadId, headersOnly: true })
    : []
  if (!threadId || members.length <= 1)
    return {
      email,
      isThread: false,
      threadMessages: null,
      threadMetadata: null,
      authoritativeRawMembership: false,
    }
  return {
    email,
    isThread: true,
    threadMessages: members,
    threadMetadata: {
      threadId,
      accountId,
      messageCount: members.length,
      unreadCount: members.filter(({ unread }) => unread).length,
      hasDraft: members.some(({ isDraft }) => isDraft),
    },
    authoritativeRawMembership: false,
  }
}

const _refreshOpenSilently = async (
  mailbox: MailboxContext,
  params: OpenParams,
  isCurrent: MailboxLease,
): Promise<void> => {
  if (!isCurrent()) return
  const announce = (emailId: string) =>
    mailbox.sendToRenderers('mail', 'onEmailDetailUpdated', { emailId, accountId: params.accountId })
  try {
    await _performOpenEmailNetwork(mailbox, params, isCurrent, announce)
  } catch (error) {
    mailbox.log.warn('open_refresh_failed', formatRefreshFailure(params.emailId, error))
  }
}

/** Opens a message from the server. A write that fails does not keep the answer from the user. */
const _performOpenEmailNetwork = async (
  mailbox: MailboxContext,
  params: OpenParams,
  isCurrent: MailboxLease,
  onEmailWritten?: (emailId: string) => void,
): Promise<EmailOpenResponse> => {
  const { accountId } = params
  using feed = watchFeed(mailbox.syncManager?.context)
  const read = { accountId, isCurrent, askedAt: Date.now(), feed }
  const request = isImapAccountId(accountId) ? await addImapHints(mailbox, params) : params
  const opened = await mailbox.api.openEmail(request).catch(async error => {
    throw await settleFailedRead(mailbox, { action: 'openEmail', target: params, isCurrent }, error)
  })
  const answer = await putInStoredThreads(mailbox, accountId, opened)
  const threadId = request.threadId || answer.email.threadId
  const threadMetadata =
    answer.threadMetadata && threadId ? { threadId, accountId, ...answer.threadMetadata } : null
  let { email } = answer
  if (!isCurrent()) return { ...answer, threadMetadata }

  try {
    const known = await mailbox.cache?.getEmail(email.id)
    email = keepLaterAnswer(mailbox, read.askedAt, keepInvitation(keepReplyLink(email, known), known))
    for (const revised of await updateFromFeedNews(mailbox, feed, [email])) {
      await writeClickedEmail(mailbox, revised, isCurrent)
      const isTextKnown = known ? hasBody(known) : false
      if (isReadTextless(revised) && !isTextKnown && isCurrent())
        await writeServerBody(mailbox, revised.id, revised)
      if (isCurrent()) onEmailWritten?.(email.id)
    }
  } catch (error) {
    mailbox.log.warn('openEmail cache write (clicked email) failed', { id: email.id, reason: error })
  }
  const response = { ...answer, email, threadMetadata }
  await writeConversation(mailbox, read, response, email.threadId || request.threadId)
  return response
}

/**
 * Adds what an IMAP server needs: it knows no conversations, and finds a message that has moved only by its Message-ID.
 */
const addImapHints = async (mailbox: MailboxContext, params: OpenParams): Promise<OpenEmailParams> => {
  const { emailId, accountId } = params
  const cached = await mailbox.cache?.getEmail(emailId)
  const threadId = params.threadId || cached?.threadId || undefined
  const stored = cached && hasBody(cached) ? cached : undefined
  const members = threadId
    ? await getLocalThreadMembers(mailbox, { ...params, threadId, headersOnly: true }).catch(() => [])
    : []
  // Invitations are read again, because the backend tells the answer that was given on another device.
  const storedIds = members
    .filter(({ id, hasFullBody, calendarData }) => (id === emailId ? stored : hasFullBody) && !calendarData)
    .map(({ id }) => id)
  return {
    ...params,
    threadId,
    folderId: params.folderId || (await findCachedFolderId(mailbox, emailId)),
    memberIds: threadId ? await _imapThreadMemberIds(mailbox, accountId, threadId, emailId) : undefined,
    storedIds,
    rfcMessageId: cached?.messageId,
    stored,
  }
}

type OpenedMessage = Pick<EmailOpenResponse, 'email' | 'threadMessages'>

const putInStoredThreads = async <Opened extends OpenedMessage>(
  mailbox: MailboxContext,
  accountId: string,
  opened: Opened,
): Promise<Opened> => {
  const messages = [opened.email, ...(opened.threadMessages ?? [])]
  const [email = opened.email, ...members] = await assignStoredThreads(mailbox, accountId, messages)
  return { ...opened, email, threadMessages: opened.threadMessages && members }
}

/** Keeps the link from a draft to the message that it answers, because often only this device knows it. */
const keepReplyLink = (email: EmailRow, known: EmailRow | null | undefined): EmailRow =>
  known?.id === email.id && known.replyToMessageId && !email.replyToMessageId
    ? { ...email, replyToMessageId: known.replyToMessageId }
    : email

/**
 * Keeps the cached invitation. The backend reads those of IMAP messages, and while it is away, only the invitation's
 * file comes.
 */
const keepInvitation = (email: EmailRow, known: EmailRow | null | undefined): EmailRow =>
  known?.calendarInvitation && email.calendarData && !email.calendarInvitation
    ? { ...email, calendarInvitation: known.calendarInvitation }
    : email

const writeClickedEmail = async (
  mailbox: MailboxContext,
  email: EmailRow,
  isCurrent: MailboxLease,
): Promise<void> => {
  // If it were filed under its `folderId` alone, a message would lose its other labels.
  const ownFolders = email.folderId ? computeEmailFolders(email) : []
  const folders = (await _routeSingleRowInboxHint(mailbox, email)) ?? ownFolders
  if (isCurrent()) await mailbox.cache?.setEmail(email, { ...FROM_SERVER, folders, extrasMode: 'overwrite' })
}

const writeConversation = async (
  mailbox: MailboxContext,
  read: ServerRead,
  { email, threadMessages, authoritativeRawMembership }: EmailOpenResponse,
  threadId: string | undefined,
): Promise<void> => {
  const { accountId, isCurrent } = read
  const members = (threadMessages ?? []).map(member => keepReplyLink(member, email))
  if (members.length > 0 && isCurrent())
    await writeThreadMembers(mailbox, read, members).catch(error =>
      mailbox.log.warn('openEmail thread cache write failed', { thread: threadId ?? '?', reason: error }),
    )
  if (!isCurrent()) return
  // Done before the push, because the lists that it makes read again must already have their order.
  await _reassertResurfaceFloors(mailbox, accountId, 'open_email')
  if (!isCurrent()) return
  announceMemberFolders(mailbox, accountId, members)
  if (threadId && threadMessages && authoritativeRawMembership)
    await _reconcileThreadMembership(
      mailbox,
      read,
      threadId,
      new Set([email, ...members].map(({ id }) => id)),
    )
}
