// Reads what has changed in an account since a cursor that the caller stores.

import { getLogger } from '#main/foundation/logger.ts'
import { isImapAccountId, isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  cursorOrNull,
  filledText,
  firstOf,
  idText,
  recordOf,
  type WireRecord,
  wireList,
  wireText,
} from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { clearAuthFailures } from '../direct/auth-failure-gate.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { parseSnoozeChange } from '../snooze/snooze-changes.ts'
import { advisedWaitMs, type FinishedRequest, unwrapAnswer } from '../transport/envelope.ts'
import { parseEmail, stripUntrustedHasAttachmentsFalse } from '../wire/message.ts'
import type { ChangesPage, EmailPatch, FetchChangesParams } from './changes-page.ts'
import { createImapChangePoll } from './imap-change-poll.ts'

const PATH = '/api/vu-zodar/mailbox/emails/changes'
const DEFAULT_LIMIT = 100
const SHOWN_CURSOR_LENGTH = 40

const log = getLogger('main')

/**
 * Keeps long cursors from filling the log: one of 100 characters is shown as its first 40 and an
 * ellipsis.
 */
const shortenCursor = (cursor: string): string =>
  cursor.length > SHOWN_CURSOR_LENGTH ? `${cursor.slice(0, SHOWN_CURSOR_LENGTH)}…` : cursor

const emailIdOf = (change: WireRecord): string => wireText(firstOf(change, 'email_id', 'emailId'))

/**
 * Whether the server has sent only the changed fields of a known message, as Outlook may do for a message
 * that it calls new. Stored as a whole, it would clear the other fields.
 */
const isFragment = ({ accountId, date, from }: EmailRow): boolean =>
  isOutlookAccountId(accountId) && !date && !from

/**
 * Keeps booleans, false included, and texts that are not empty. Null, numbers, lists and objects
 * are dropped, as are the id and both spellings of the attachment flag. For example, isRead true
 * with a null subject and an empty recipient list becomes a patch with isRead alone.
 */
const fragmentPatch = ({ id, has_attachments, hasAttachments, ...fields }: WireRecord): WireRecord =>
  Object.fromEntries(
    Object.entries(fields).filter(([, value]) => typeof value === 'boolean' || filledText(value)),
  )

/**
 * Sorts the server's list by type. Entries of an unknown type are left out of the first three
 * lists, and those that cannot be parsed are skipped without failing the page.
 */
const parseChanges = (list: unknown, accountId: string) => {
  const changes = wireList(list).map(recordOf)
  const ofType = (type: string) => changes.filter(change => change.type === type)
  // The raw fields are kept next to the parsed message, because a patch has to use the server's
  // field names.
  const told = ofType('added').flatMap(change => {
    const parsed = parseEmail(change.email, accountId)
    return parsed ? { email: stripUntrustedHasAttachmentsFalse(parsed), sent: recordOf(change.email) } : []
  })
  // Object.groupBy leaves out a group that has no members, hence the empty defaults.
  const { fragment = [], whole = [] } = Object.groupBy(told, ({ email }) =>
    isFragment(email) ? 'fragment' : 'whole',
  )
  // Fragments come after the ordinary updates and are marked mayBeNew, since the server has called
  // them new.
  const updates: readonly EmailPatch[] = [
    ...ofType('updated').map(change => ({ emailId: emailIdOf(change), patch: recordOf(change.updates) })),
    ...fragment.map(({ email, sent }) => ({
      emailId: email.id,
      patch: fragmentPatch(sent),
      mayBeNew: true as const,
    })),
  ]
  // An update needs an id, and a patch without fields is dropped as it changes nothing. A fragment
  // stays even with an empty patch, because the news that the message may have come into the
  // folder is worth passing on.
  return {
    added: whole.map(({ email }) => email),
    updated: updates.filter(
      ({ emailId, patch, mayBeNew }) => emailId && (mayBeNew || Object.keys(patch).length > 0),
    ),
    deleted: ofType('deleted').map(emailIdOf).filter(Boolean),
    snoozeEvents: changes.flatMap(change => parseSnoozeChange(change) ?? []),
  }
}

export const changeFeed = (api: MailApi) => {
  const { transport, gates } = api
  // Holds the waiting requests and failure counts of IMAP folders for as long as this feed lives.
  // A second feed would not find the waits of the first.
  const imapPoll = createImapChangePoll(api)
  return {
    findWaitForNews: imapPoll.findWaitForNews,
    endWaitsForNews: imapPoll.endWaitsForNews,

    async fetchChanges(params: FetchChangesParams): Promise<ChangesPage> {
      const { accountId, historyId, pageToken, limit = DEFAULT_LIMIT, timeoutMs = 30_000, signal } = params
      // IMAP has its own path, checks and defaults, so the request is handed over unchanged before
      // anything else is done.
      if (isImapAccountId(accountId)) return imapPoll.fetchChanges(params)
      const action = 'fetchChanges'
      gates._assertNotAuthBlocked(accountId, action)
      log.debug('[MailApi] fetchChanges ->', {
        account: shortHash(accountId),
        historyId: shortenCursor(historyId),
        limit,
      })
      const client = await transport.post(
        action,
        PATH,
        { account_id: accountId, history_id: historyId, limit, page_token: pageToken },
        { timeout: timeoutMs, maxRetries: 2, retryDelay: 1000, retryTimeouts: false, signal },
      )
      // These checks come before the one for an expired cursor, and the order matters: a 404 may
      // also mean that the account is gone, which has to be reported as account_removed and not as
      // a reason to sync again.
      gates._assertNotThrottled(client, action)
      gates._assertOk5xx(client, action)
      gates._assertAccountAuthHealthy(client, accountId, action)
      // A page of the gateway says nothing about the cursor.
      if ((client.status === 404 || client.status === 410) && isRecord(client.data)) {
        // The server got as far as judging the cursor, so earlier sign-in failures of the account
        // no longer count.
        clearAuthFailures(accountId)
        throw gates._historyExpiredError(client, action)
      }
      // Has to run before unwrapAnswer, so that an expiry told only in the body keeps its own code
      // and the advised wait.
      assertCursorKnown(client, accountId)
      const answer = unwrapAnswer(client, action)
      // Reached only when all checks have passed and the answer could be unwrapped.
      clearAuthFailures(accountId)

      const changes = parseChanges(answer.changes, accountId)
      const { added, updated, deleted, snoozeEvents } = changes
      // Read before the list is checked, because a missing list is accepted only together with a
      // cursor. With '2' it counts as an empty list, with an empty cursor the answer is refused.
      const newHistoryId = idText(firstOf(answer, 'history_id', 'historyId', 'newHistoryId'))
      // A feed without changes may send a cursor and no list.
      if (!Array.isArray(answer.changes ?? (newHistoryId && [])))
        throw new MailApiError({ message: `${action}: the answer holds no list` })
      // The server may send a number: 7 becomes '7', and 0 becomes null, which ends the cycle.
      const nextPage = cursorOrNull(firstOf(answer, 'page_token', 'pageToken'))
      log.info('[MailApi] fetchChanges <-', {
        account: shortHash(accountId),
        added: added.length,
        updated: updated.length,
        deleted: deleted.length,
        snooze: snoozeEvents.length,
        newHistoryId: shortenCursor(newHistoryId),
        hasMore: nextPage ? 'yes' : 'no',
        http: `#${client.logId}`,
      })
      return { ...changes, newHistoryId, pageToken: nextPage }
    },
  }
}

/** Throws for an expired cursor that only the body reports, as some servers do. */
const assertCursorKnown = ({ data, retryAfterMs }: FinishedRequest, accountId: string): void => {
  const body = recordOf(data)
  if (body.error !== 'history_expired') return
  clearAuthFailures(accountId)
  // The wait from the HTTP response takes precedence, and the one in the body is used only when
  // there is none.
  throw new MailApiError({
    message: wireText(body.message) || 'history expired',
    code: 'history_expired',
    status: typeof body.status === 'number' ? body.status : -1,
    retryAfterMs: retryAfterMs ?? advisedWaitMs(body),
    resyncStorm: body.resync_storm === true,
  })
}
