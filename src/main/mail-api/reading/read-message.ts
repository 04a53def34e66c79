// Reads whole messages with their bodies, one or many.

import { getLogger } from '#main/foundation/logger.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isRecord } from '#shared/outside-values.ts'
import { wireList } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { clearAuthFailures } from '../direct/auth-failure-gate.ts'
import { _nativeCall } from '../direct/direct-failures.ts'
import type { DecodedEmail } from '../direct/mime/decoded-email.ts'
import type { NativeImap } from '../direct/native-imap.ts'
import { isGroupRead } from '../gates/message-gates.ts'
import { isMessageGone, observeGate, releaseGateObservation } from '../gates/message-gone-gate.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import { parseEmailDetail } from '../wire/message.ts'

/**
 * Every field takes part in the key that joins equal reads, so two reads that differ only in the
 * folder name make two requests.
 */
export type ReadEmailParams = Readonly<{
  emailId: string
  accountEmail: string
  accountId?: string | undefined
  folderId?: string | undefined
  folderWellKnownName?: string | undefined
  conversationId?: string | undefined
  groupId?: string | undefined
  groupDisplayName?: string | undefined
}>

/**
 * One account applies to the whole batch, so messages of different accounts need separate calls.
 */
export type ReadEmailBatchParams = Readonly<{
  emailIds: readonly string[]
  accountEmail: string
  accountId?: string | undefined
  /** Never reads an IMAP account through the backend. */
  nativeOnly?: boolean | undefined
}>

/**
 * Allows two minutes for a single message and one retry, half a second later.
 */
const READ_OPTIONS = { timeout: 120_000, maxRetries: 1, retryDelay: 500 } as const
const BATCH_TIMEOUT_MS = 60_000

/** Errors that say nothing about the next message. */
const SKIPPED_CODES: readonly unknown[] = ['not_found', 'history_expired', 'message_too_large']

const log = getLogger('main')

/**
 * Each call creates its own map, so reads are shared only among callers of the same returned
 * object.
 */
export const messageReads = (api: MailApi) => {
  const _readEmailInflight = new Map<string, Promise<EmailRow>>()
  return {
    /** Equal reads share a request while it is running. */
    readEmail(params: ReadEmailParams): Promise<EmailRow> {
      const key = _readCoalesceKey(params)
      // The entry is removed on success and on failure alike, so an error reaches everyone waiting
      // but the next read starts afresh. The removal runs asynchronously, hence after the `set`
      // below.
      const read =
        _readEmailInflight.get(key) ??
        _readEmailUncoalesced(api, params).finally(() => _readEmailInflight.delete(key))
      _readEmailInflight.set(key, read)
      return read
    },

    /** Leaves out messages that could not be read. */
    readEmailBatch: (params: ReadEmailBatchParams) => readEmailBatch(api, params),
  }
}

/**
 * Serves as both the request body and the source of the key. A field added here therefore also
 * keeps reads apart that differ in it.
 */
const readBodyOf = (params: ReadEmailParams) => ({
  email: params.accountEmail,
  email_id: params.emailId,
  account_id: params.accountId || undefined,
  folder_id: params.folderId || undefined,
  folder_well_known_name: params.folderWellKnownName || undefined,
  conversation_id: params.conversationId || undefined,
  group_id: params.groupId || undefined,
  group_display_name: params.groupDisplayName || undefined,
})

/**
 * The fixed order of the properties makes equal reads give equal text. `JSON.stringify` leaves out
 * undefined fields, so a missing and an empty folder id share a key.
 */
const _readCoalesceKey = (params: ReadEmailParams): string => JSON.stringify(readBodyOf(params))

const _readEmailUncoalesced = async (api: MailApi, params: ReadEmailParams): Promise<EmailRow> => {
  const action = 'readEmail'
  const { emailId, accountId, folderId, conversationId, groupId } = params
  const served = await api.direct._direct(accountId ?? '', action, imap => imap.read(emailId, folderId))
  // Only messages read directly go through this calendar step here. The backend's answer is
  // returned as parsed.
  if (served) return api.direct.calendar.enrich(served.value)

  api.gates._assertMessageNotGone(params, 'read')
  log.debug(`[MailApi] ${action} ->`, {
    emailId,
    accountId: shortHash(accountId),
    folderId,
    conversationId,
    groupId,
  })
  const client = await postGatedRead(api, params, action)
  const answer = unwrapAnswer(client, action)
  if (isAboutAccount(params)) clearAuthFailures(accountId)

  // The message may lie under `data` or at the top of the answer. Once `data` is a record it alone
  // counts, with no second look at the top.
  const email = parseEmailDetail(isRecord(answer.data) ? answer.data.email : answer.email, accountId)
  if (!email) throw new MailApiError({ message: 'Email data missing in response' })
  log.info(`[MailApi] ${action} <-`, {
    emailId,
    unread: Number(email.unread),
    isStarred: Number(email.isStarred),
    hasAttachments: Number(email.hasAttachments === true),
    http: `#${client.logId}`,
  })
  return email
}

/** A group may refuse access to its posts while the user's own account works, and vice versa. */
const isAboutAccount = (params: ReadEmailParams): boolean => Boolean(params.accountId) && !isGroupRead(params)

const postGatedRead = async ({ transport, gates }: MailApi, params: ReadEmailParams, action: string) => {
  // Must be taken before the request, so that the gate can relate the answer to the state in which
  // the read began.
  const observation = observeGate(params.accountId, params.emailId)
  try {
    const client = await transport.post(action, '/api/vu-zodar/emails/read', readBodyOf(params), READ_OPTIONS)
    gates._assertNotThrottled(client, action)
    gates._assertOk5xx(client, action)
    // Skipped for group reads, whose refusal must not count against the account's own login.
    if (isAboutAccount(params)) gates._assertAccountAuthHealthy(client, params.accountId, action)
    gates._assertStaleResource(client, action)
    // Reached only when the checks above have not thrown, so a throttled or failed request cannot
    // mark the message as gone.
    gates._armMessageGoneGate(params, client, 'read', observation)
    return client
  } finally {
    // Stands in `finally` because each check above may throw, and the observation would otherwise
    // stay registered.
    releaseGateObservation(observation)
  }
}

const readEmailBatch = async (
  { transport, gates, direct }: MailApi,
  { emailIds, accountEmail, accountId, nativeOnly }: ReadEmailBatchParams,
): Promise<readonly EmailRow[]> => {
  const action = 'readEmailBatch'
  // `Object.groupBy` creates no key for a group without members. `gone` therefore needs a default,
  // and `wanted` is undefined both for an empty batch and when all messages are gone.
  const { gone = [], wanted } = Object.groupBy(emailIds, id =>
    isMessageGone(accountId, id) ? 'gone' : 'wanted',
  )
  for (const emailId of gone) gates._noteSuppressedGoneRead({ accountId, emailId }, 'read_batch')
  if (!wanted) return []

  const served = await direct._direct(accountId ?? '', action, imap => readOneByOne(imap, wanted))
  // `Promise.all` keeps the order in which the messages were read.
  if (served) return Promise.all(served.value.map(email => direct.calendar.enrich(email)))
  // Reached when the direct route did not serve the batch. Callers that set `nativeOnly` then get
  // an error instead of a backend request.
  if (nativeOnly && isImapAccountId(accountId))
    throw new MailApiError({ message: 'Native IMAP body prefetch unavailable', code: 'provider_unavailable' })

  gates._assertNotAuthBlocked(accountId, action)
  log.debug(`[MailApi] ${action} ->`, { count: wanted.length })
  const body = { email_ids: wanted, email: accountEmail, account_id: accountId || undefined }
  const client = await transport.post(action, '/api/vu-zodar/emails/read-batch', body, {
    timeout: BATCH_TIMEOUT_MS,
  })
  gates._assertNotThrottled(client, action)
  if (accountId) gates._assertAccountAuthHealthy(client, accountId, action)
  const answer = unwrapAnswer(client, action)
  clearAuthFailures(accountId)

  // An entry that cannot be parsed adds nothing to the list. With 10 messages requested and 8
  // returned, the log below shows 2 as dropped.
  const emails = wireList(answer.emails).flatMap(entry => parseEmailDetail(entry, accountId) ?? [])
  log.info(`[MailApi] ${action} <-`, {
    requested: wanted.length,
    returned: emails.length,
    dropped: wanted.length - emails.length,
  })
  return emails
}

/** Keeps the messages that were read before an error. */
const readOneByOne = async (
  imap: NativeImap,
  emailIds: readonly string[],
): Promise<readonly DecodedEmail[]> => {
  const emails: DecodedEmail[] = []
  for (const emailId of emailIds) {
    try {
      emails.push(await _nativeCall(() => imap.read(emailId, undefined, 'prefetch')))
    } catch (error) {
      // An error of another type is treated as a lost connection. That code is not among the
      // skipped ones, so it ends the loop.
      const code = error instanceof MailApiError ? error.code : 'offline'
      // For the ids a, b, c and d, `not_found` on b is passed over. If c then fails with another
      // code, the result is a alone and d is not tried.
      if (SKIPPED_CODES.includes(code)) continue
      log.warn('[MailApi] readEmailBatch stopped', { code, read: emails.length, of: emailIds.length })
      break
    }
  }
  return emails
}
