// Lists a folder page by page, directly from an IMAP server or through the backend.

import { asAbsoluteIso } from '#main/foundation/absolute-time.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isImapAccountId, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { firstOf, idText, recordOf, wireList } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { clearAuthFailures } from '../direct/auth-failure-gate.ts'
import type { NativeListParams } from '../direct/native-imap.ts'
import { clearFolderIdRejection } from '../gates/folder-id-gate.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import { stripHeaderOnlyImapFields, stripUntrustedHasAttachmentsFalse } from '../wire/message.ts'
import { readDraft, readUnread } from '../wire/message-fields.ts'
import { type EmailListPage, parseEmailListResponse } from './email-list-page.ts'

/**
 * The direct route receives this object whole, while the backend route maps it to a wire body in
 * `bodyOf` and takes the timeout and retry settings out separately.
 */
export type ListEmailsParams = NativeListParams &
  Readonly<{
    accountId: string
    /** The name of the group whose folder is listed. */
    groupDisplayName?: string | undefined
    /**
     * These three settings go to the backend request. Without `timeoutMs` it gets
     * `DEFAULT_TIMEOUT_MS`, 30 seconds.
     */
    timeoutMs?: number | undefined
    maxRetries?: number | undefined
    retryDelay?: number | undefined
  }>

/** Returns the provider's id of a folder, or null while it is unknown. */
export type FolderIdResolver = (accountId: string, folderId: string) => string | null

const PATH = '/api/vu-zodar/mailbox/emails/sync'
const DEFAULT_LIMIT = 50
const DEFAULT_TIMEOUT_MS = 30_000
const DAY_MS = 86_400_000

const log = getLogger('main')

const yesNo = (value: unknown): 'yes' | 'no' => (value ? 'yes' : 'no')

/** Gmail only knows whole days, and leaves out the whole given day. */
const beforeDateFor = (accountId: string, beforeDate: string | undefined): string | undefined => {
  const instant = Date.parse(asAbsoluteIso(beforeDate) ?? '')
  // An unreadable or missing date gives NaN, and NaN % DAY_MS is not 0, so the condition below
  // tests for NaN separately. Without that test `toISOString` would throw a RangeError.
  const isMidnight = instant % DAY_MS === 0
  if (providerKindFromAccountId(accountId) !== 'gmail' || Number.isNaN(instant) || isMidnight)
    return beforeDate
  // Rounds up to the next UTC midnight, so that the day of the given instant is still listed. An
  // instant of 108_000_000 ms, which is 1.25 days, becomes 2 days or 172_800_000 ms. The page can
  // therefore hold messages of that day that are newer than the requested instant.
  return new Date(Math.ceil(instant / DAY_MS) * DAY_MS).toISOString()
}

/**
 * `limit` and `includeBody` use `??`, so 0 and false are sent as given. The ids and tokens use
 * `||`, so an empty one counts as absent.
 */
const bodyOf = (params: ListEmailsParams, folderId: string | undefined) => {
  const { accountId, limit, includeBody, pageToken, syncToken, afterDate, groupDisplayName } = params
  // A false mark means no filter, not its opposite: `{ unread: false, flagged: true }` keeps only
  // `flagged`, and with both false `filters` is undefined.
  const { unread, flagged } = params.filters ?? {}
  return {
    account_id: accountId,
    limit: limit ?? DEFAULT_LIMIT,
    include_body: includeBody ?? true,
    folder_id: folderId || undefined,
    page_token: pageToken || undefined,
    sync_token: syncToken || undefined,
    before_date: beforeDateFor(accountId, params.beforeDate),
    after_date: afterDate,
    group_display_name: groupDisplayName,
    filters: unread || flagged ? { unread: unread || undefined, flagged: flagged || undefined } : undefined,
  }
}

/**
 * Takes the parameters besides the body, because only their comparison shows whether
 * `beforeDateFor` moved the date. Tokens are logged as yes or no, and the account as a hash.
 */
const logRequest = ({ beforeDate }: ListEmailsParams, body: ReturnType<typeof bodyOf>): void => {
  const before =
    body.before_date === beforeDate ? beforeDate : `${beforeDate} (gmail-adjusted: ${body.before_date})`
  log.debug(
    [
      `[MailApi] listEmails -> account:${shortHash(body.account_id)} folder:${body.folder_id ?? '-'} limit:${body.limit}`,
      `page_token:${yesNo(body.page_token)} sync_token:${yesNo(body.sync_token)}`,
      `after_date:${body.after_date ?? '-'} before_date:${before ?? '-'} include_body:${body.include_body}`,
      `filter_unread:${yesNo(body.filters?.unread)} filter_flagged:${yesNo(body.filters?.flagged)}`,
    ].join(' '),
  )
}

/**
 * A template literal joins an array with commas, so the ids a and b are logged as [a,b].
 */
const formatIdList = (value: unknown): string => `[${wireList(value).map(idText)}]`

/** Logs the folder and marks of each message as sent by the server, to find the cause of a wrong list. */
const logMessages = (emails: unknown): void => {
  for (const email of wireList(emails).map(recordOf)) {
    const folderId = idText(firstOf(email, 'folder_id', 'folderId')) || '-'
    const parentFolderId = idText(email.parentFolderId) || '-'
    log.debug(
      [
        `[MailApi] listEmails email id:${idText(email.id)}`,
        `label_ids:${formatIdList(firstOf(email, 'labelIds', 'label_ids'))} labels:${formatIdList(email.labels)}`,
        `folder_id:${folderId} parent_folder_id:${parentFolderId}`,
        `unread:${Number(readUnread(email))} draft:${Number(readDraft(email))}`,
      ].join(' '),
    )
  }
}

/**
 * Treats every message of the page as lacking its body, where `dropUnreliableFields` decides for
 * each message by its `textBody`. The tokens and the total of the page are kept.
 */
const withoutBodies = (page: EmailListPage): EmailListPage => ({
  ...page,
  emails: page.emails.map(email => stripUntrustedHasAttachmentsFalse(stripHeaderOnlyImapFields(email))),
})

/**
 * Even a list requested with bodies lacks those of large messages, and over a slow connection most of them.
 */
const dropUnreliableFields = (page: EmailListPage): EmailListPage => ({
  ...page,
  emails: page.emails.map(email => (email.textBody === undefined ? stripHeaderOnlyImapFields(email) : email)),
})

/**
 * The resolver is the only state kept here, and it is shared by all accounts. `listEmails` tries
 * the direct route first; the gates, the folder lookup and the parsing below that step apply to
 * the backend route alone.
 */
export const folderPages = ({ transport, gates, direct }: MailApi) => {
  let resolveFolderId: FolderIdResolver | undefined

  const sentFolderId = (accountId: string, folderId: string | undefined): string | undefined => {
    // Group folders keep their id, and so does every folder until a resolver has been set.
    if (!folderId || !resolveFolderId || isGroupFolderId(folderId)) return folderId
    const resolved = resolveFolderId(accountId, folderId)
    if (resolved !== null) return resolved
    // Null means that the folder is not known yet. Failing before the request keeps this apart
    // from an empty folder. The error thrown is a plain Error, so a check for `MailApiError` does
    // not match it.
    log.error('[MailApi] listEmails aborted — unresolved folder_id', {
      accountId: shortHash(accountId),
      folderId,
      reason: 'folder_snapshot_not_ready',
    })
    throw new Error(
      `listEmails: unresolved folder_id ${folderId} for ${accountId} — folder snapshot not ready`,
    )
  }

  return {
    setFolderIdResolver(resolver: FolderIdResolver): void {
      resolveFolderId = resolver
    },

    /** Returns one page of a folder, newest first. */
    async listEmails(params: ListEmailsParams): Promise<EmailListPage> {
      const action = 'listEmails'
      const { accountId, includeBody, timeoutMs, maxRetries, retryDelay, signal } = params
      // Only an explicit false counts. When `includeBody` is absent, `bodyOf` asks for bodies, so
      // nothing may be stripped then.
      const isHeaderOnly = isImapAccountId(accountId) && includeBody === false
      // A falsy result means that the direct route did not serve the request, and the backend is
      // asked instead. An error thrown here ends the call without that second attempt.
      const served = await direct._direct(accountId, action, imap => imap.list(params))
      if (served) return dropUnreliableFields(served.value)

      // Stands before the folder lookup and the request, so a blocked account causes neither.
      gates._assertNotAuthBlocked(accountId, action)
      const folderId = sentFolderId(accountId, params.folderId)
      const body = bodyOf(params, folderId)
      // This only logs. The request still goes out without the group's name.
      if (isGroupFolderId(folderId) && !body.group_display_name) {
        log.warn(
          `[MailApi] listEmails missing group_display_name folder_id:${folderId} account_id:${shortHash(accountId)} — caller should resolve before calling`,
        )
      }
      logRequest(params, body)
      // The rejection gate works with the resolved id, not with `params.folderId`. The check here,
      // the one after the answer and the clearing at the end must all get the same value, or a
      // recorded rejection would not be found again.
      gates._assertFolderIdNotRejected(accountId, folderId, action)
      const client = await transport.post(action, PATH, body, {
        timeout: timeoutMs ?? DEFAULT_TIMEOUT_MS,
        maxRetries,
        retryDelay,
        retryTimeouts: false,
        signal,
      })
      // The first of these checks to throw decides which error the caller sees. Throttling and
      // server failures come before the login and the folder, so that a general outage is not
      // blamed on either.
      gates._assertNotThrottled(client, action)
      gates._assertOk5xx(client, action)
      gates._assertAccountAuthHealthy(client, accountId, action)
      gates._assertFolderIdAccepted(client, accountId, folderId, action)
      // An answer without an `emails` array passes the test below only when its total is exactly
      // 0: `{ total: 0 }` is an empty page, while `{}` is an error.
      const answer = unwrapAnswer(client, action)
      // Read as an empty folder, this would make a repair delete all cached mail.
      if (!Array.isArray(answer.emails) && firstOf(answer, 'total', 'total_count') !== 0)
        throw new MailApiError({ message: `${action}: the answer holds no list` })
      // Past failures are forgotten only after the answer has passed every check above, so a reply
      // without a list does not count as a success.
      clearAuthFailures(accountId)
      clearFolderIdRejection(accountId, folderId)

      const page = parseEmailListResponse(answer, accountId)
      log.info('[MailApi] listEmails <-', {
        account: shortHash(accountId),
        folder: folderId,
        count: page.emails.length,
        total: page.total,
        hasMore: yesNo(page.pageToken),
        syncTokenReturned: yesNo(page.syncToken),
        http: `#${client.logId}`,
      })
      // Takes the raw answer rather than `page`, since parsing and stripping could hide what the
      // server sent.
      logMessages(answer.emails)
      return isHeaderOnly ? withoutBodies(page) : page
    },
  }
}
