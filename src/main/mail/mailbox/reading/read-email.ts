// Reads one message with its body, without its conversation. It never changes what a list shows of the message.

import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ReadEmailQuery } from '#shared/types/reading.ts'
import { presentEmailId } from '../drafts/present-email-id.ts'
import { _resolveDraftsFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease, type MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import {
  FROM_SERVER,
  findCachedFolderId,
  formatRefreshFailure,
  hasPresentBody,
  isKnownTextless,
  refuseUnsyncedDraft,
  writeServerBody,
} from './cached-messages.ts'
import { _isEmailGoneError, isSettledAsGone, settleFailedRead } from './gone-messages.ts'
import { followMove } from './moved-mail.ts'
import { _scheduleSilentRefresh } from './silent-refresh.ts'
import { assignStoredThreads } from './stored-threads.ts'

/**
 * Limits the search for a draft's present message. A draft beyond the first 50 that are listed is
 * not found, and the first error stands.
 */
const NEWEST_DRAFTS = 50

export type ReadParams = ReadEmailQuery & Readonly<{ accountEmail: string }>

/** Fails like `openEmail`, and with the code "cache-miss". */
export const readEmail = async (mailbox: MailboxContext, asked: ReadParams): Promise<EmailRow> => {
  // Moves are followed on request only, since a followed id also loses the folder that the caller
  // named.
  const query = asked.followsMoves ? followMove(mailbox, asked) : asked
  try {
    // The `await` matters: without it, a rejection would pass by the `catch` below.
    return await readKnownEmail(mailbox, query)
  } catch (error) {
    // An error of another kind makes this false and is thrown on. The second read stands outside
    // the `try`, so there is one retry at most.
    const emailId = isSettledAsGone(error) && (await findPresentMessage(mailbox, query))
    if (!emailId) throw error
    return readKnownEmail(mailbox, { ...query, emailId })
  }
}

/** Finds the present message of a draft: Gmail gives it a new one at each save, also at those of another device. */
const findPresentMessage = async (
  mailbox: MailboxContext,
  { accountId, draftId, emailId }: ReadParams,
): Promise<string | null> => {
  if (!draftId) return null
  const folderId = _resolveDraftsFolderId(mailbox, accountId)
  const { emails } = await mailbox.api.listEmails({
    accountId,
    folderId,
    limit: NEWEST_DRAFTS,
    includeBody: false,
  })
  const found = emails.find(email => email.draftId === draftId)
  // The same id again would fail in the same way, so it counts as not found.
  return found && found.id !== emailId ? found.id : null
}

/**
 * Tries the sources in a fixed order: the cache alone if asked, the cache for a temporary id, a
 * cached message with its body, and then the server.
 */
const readKnownEmail = async (mailbox: MailboxContext, query: ReadParams): Promise<EmailRow> => {
  const params = { ...query, emailId: presentEmailId(mailbox, query.emailId) }
  const { emailId, accountId } = params
  // Comes before the check for temporary ids, so an uncached draft fails here with "cache-miss"
  // and not as unsynced. A message without a body is good enough.
  if (params.cacheOnly) {
    const stale = await readStaleDetail(mailbox, emailId, accountId)
    if (!stale) throw new MailApiError({ message: 'Email is not in the local cache', code: 'cache-miss' })
    return stale
  }
  // Holds under `forceRemote` too, because the server does not know such an id.
  if (isClientTempEmailId(emailId))
    return (await mailbox.cache?.getEmail(emailId)) ?? refuseUnsyncedDraft(mailbox, 'readEmail', emailId)

  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  // With `forceRemote` there is no cached row, which also rules out the fallback to it when the
  // server fails.
  const cached = params.forceRemote ? null : await mailbox.cache?.getEmail(emailId)
  if (cached && (await hasPresentBody(mailbox, cached))) {
    if (!params.skipSilentRefresh && isCurrent())
      _scheduleSilentRefresh(mailbox.silentRefreshes, accountId, () =>
        _refreshDetailSilently(mailbox, params, cached, isCurrent),
      )
    return cached
  }
  return readFromServer(mailbox, params, isCurrent).catch(error => {
    // The cached row replaces the error only if it is known to have no text, the lease still holds
    // and the message is not gone.
    if (!cached || !isKnownTextless(cached) || !isCurrent() || isSettledAsGone(error)) throw error
    return cached
  })
}

/**
 * Asks the server, stores the answer under the requested id, and returns it in the conversation
 * that this device has stored for it.
 */
const readFromServer = async (
  mailbox: MailboxContext,
  params: ReadParams,
  isCurrent: MailboxLease,
): Promise<EmailRow> => {
  const { emailId, accountId } = params
  const request = await _resolveImapReadParams(mailbox, params)
  const answer = await mailbox.api.readEmail(request).catch(async error => {
    // Settling comes first and yields the error to throw, so the caller can recognise a message
    // that is gone.
    throw await settleFailedRead(mailbox, { action: 'readEmail', target: params, isCurrent }, error)
  })
  await writeDetail(mailbox, emailId, answer, isCurrent)
  const [detail = answer] = await assignStoredThreads(mailbox, accountId, [answer])
  return detail
}

/** Returns the message with whatever body is stored, also with none. Null for a message of another account. */
export const readStaleDetail = async (
  { cache }: MailboxContext,
  emailId: string,
  accountId: string,
): Promise<EmailRow | null> => {
  // A missing cache or row gives undefined, which equals no account id, so both end as null.
  const email = await cache?.getEmail(emailId)
  return email?.accountId === accountId ? email : null
}

/**
 * A folder that the caller has named is kept. For IMAP without one, the folder is looked up in the
 * cache.
 */
const _resolveImapReadParams = async (mailbox: MailboxContext, params: ReadParams): Promise<ReadParams> =>
  isImapAccountId(params.accountId) && !params.folderId
    ? { ...params, folderId: await findCachedFolderId(mailbox, params.emailId) }
    : params

const _refreshDetailSilently = async (
  mailbox: MailboxContext,
  params: ReadParams,
  cached: EmailRow,
  isCurrent: MailboxLease,
): Promise<void> => {
  // The refresh runs later than it was scheduled, and the lease may have ended by then.
  if (!isCurrent()) return
  const { emailId, accountId } = params
  try {
    const fresh = await mailbox.api.readEmail(await _resolveImapReadParams(mailbox, params))
    const { hasGainedMessageId } = await writeDetail(mailbox, emailId, fresh, isCurrent)
    // `cached` is the row from before the write, so it can still be compared. A Message-ID that
    // was gained counts as a change of its own.
    if (isCurrent() && (hasGainedMessageId || hasContentChanged(cached, fresh)))
      mailbox.sendToRenderers('mail', 'onEmailDetailUpdated', { emailId, accountId })
  } catch (error) {
    // Nobody waits for this read, so its errors end here: a gone message is settled, and other
    // failures are logged.
    if (_isEmailGoneError(error))
      await settleFailedRead(mailbox, { action: 'silent_refresh', target: params, isCurrent }, error)
    else mailbox.log.warn('detail_refresh_failed', formatRefreshFailure(emailId, error))
  }
}

/**
 * Stores body, Message-ID and attachments, and tells whether the Message-ID is new. Without a
 * cache or a valid lease it writes nothing and reports false.
 */
const writeDetail = async (
  mailbox: MailboxContext,
  emailId: string,
  detail: EmailRow,
  isCurrent: MailboxLease,
): Promise<Readonly<{ hasGainedMessageId: boolean }>> => {
  const { cache } = mailbox
  if (!cache || !isCurrent()) return { hasGainedMessageId: false }
  const { messageId, attachments } = detail
  // Sent together, so that the lease cannot end between them.
  const [, hasGainedMessageId] = await Promise.all([
    writeServerBody(mailbox, emailId, detail),
    cache.backfillEmailMessageIdWithPersist(emailId, messageId ?? ''),
    attachments && cache.setEmailAttachmentsWithPersist(emailId, attachments, FROM_SERVER),
  ])
  return { hasGainedMessageId }
}

/**
 * Null, undefined and an empty text count as equal. Attachments that the answer leaves out are no
 * change, and an empty list equals a missing one in the cache. Their order matters, because the
 * lists are compared as JSON.
 */
const hasContentChanged = (cached: EmailRow, fresh: EmailRow): boolean =>
  (cached.htmlBody || null) !== (fresh.htmlBody || null) ||
  (cached.textBody || null) !== (fresh.textBody || null) ||
  (fresh.attachments !== undefined &&
    JSON.stringify(cached.attachments ?? []) !== JSON.stringify(fresh.attachments))
