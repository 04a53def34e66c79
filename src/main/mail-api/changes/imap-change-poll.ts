// Reads the change feed of an IMAP folder: directly from the mail server, or else from the backend, which
// can hold the request for the inbox until something is new.

import { getLogger } from '#main/foundation/logger.ts'
import { filledText, recordOf, wireList } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { clearAuthFailures } from '../direct/auth-failure-gate.ts'
import { classifyImapFailure } from '../direct/classify-failure.ts'
import { nativeProfileOf } from '../direct/imap/imap-session.ts'
import type { NativeListPage } from '../direct/native-imap.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { MailTelemetry } from '../mail-telemetry.ts'
import { type FinishedRequest, unwrapAnswer } from '../transport/envelope.ts'
import { parseEmail, stripHeaderOnlyImapFields } from '../wire/message.ts'
import type { ChangesPage, FetchChangesParams } from './changes-page.ts'

/** Facts about the poll for its usage event, filled in on the way. */
type Probe = { profile: string | null; trigger: 'poll' | 'idle' }

const PATH = '/api/vu-zodar/mailbox/emails/sync'
const INBOX = 'INBOX'
const DEFAULT_LIMIT = 100
/** Shorter than the 30 seconds between two polls of the scheduler. */
const IMAP_INBOX_IDLE_WAIT_MS = 25_000
/**
 * Comes on top of the time for which the server may hold the request: 25 + 30 = 55 seconds for a
 * held one, 30 for any other. A timeout given by the caller replaces the sum.
 */
const REQUEST_TIMEOUT_MS = 30_000
const MAX_COUNTED_FOLDERS = 500

const log = getLogger('main')

/** Counts the polls of a folder that have failed in a row, including the present one. */
const createAttemptCounter = () => {
  const failures = new Map<string, number>()
  return (accountId: string, folderId: string, hasFailed: boolean): number => {
    // The NUL character keeps the two parts apart, so that 'a' with 'bc' and 'ab' with 'c' do not
    // share a count.
    const folder = `${accountId}\0${folderId}`
    // Counts the present poll too. After two failures a success returns 3 and then removes the
    // entry, so the next poll starts at 1 again.
    const attempt = (failures.get(folder) ?? 0) + 1
    if (!hasFailed) failures.delete(folder)
    else {
      // Bounds the map by forgetting all counts at once. The present attempt has already been
      // worked out, so this folder keeps its own.
      if (failures.size > MAX_COUNTED_FOLDERS) failures.clear()
      failures.set(folder, attempt)
    }
    return attempt
  }
}

/**
 * Gives a page read directly the same form as one from the backend. There are no patches: changed
 * messages are listed whole under added. The sync token serves both as the new cursor and, while
 * more is to come, as the page token.
 */
const pageOfDevice = ({ emails, deleted, syncToken, hasMore }: NativeListPage): ChangesPage => ({
  added: emails.map(stripHeaderOnlyImapFields),
  updated: [],
  deleted,
  snoozeEvents: [],
  newHistoryId: syncToken,
  pageToken: hasMore ? syncToken : null,
})

const assertCursorFresh = (client: FinishedRequest, accountId: string, folderId: string): void => {
  const body = recordOf(client.data)
  // Both the HTTP status and the word in the body are needed. Any other 409 passes on to
  // unwrapAnswer.
  if (client.status !== 409 || body.status !== 'stale_sync_token') return
  clearAuthFailures(accountId)
  log.warn('[MailApi] fetchChanges stale_sync_token', {
    accountId: shortHash(accountId),
    folderId,
    errorCode: filledText(body.error_code),
  })
  // Uses the same code as the other providers, so callers can handle an expired cursor in one way.
  throw new MailApiError({
    message: filledText(body.message) ?? 'IMAP sync cursor is stale',
    code: 'history_expired',
    httpStatus: 409,
    recommendedClientAction: filledText(body.recommended_client_action),
  })
}

export const createImapChangePoll = ({ transport, gates, direct, resolvers }: MailApi) => {
  const action = 'fetchChanges'
  const countAttempt = createAttemptCounter()
  /** Requests for inboxes that the backend holds until something is new, by account. */
  const waits = new Map<string, AbortController>()

  const fetchFromBackend = async (params: FetchChangesParams, probe: Probe): Promise<ChangesPage> => {
    const { accountId, folderId = INBOX, limit = DEFAULT_LIMIT, signal } = params
    // Within a cycle the page token is further on than the stored cursor, so it comes first. An
    // empty token counts as absent.
    const cursor = params.pageToken || params.historyId
    // Only the first page may wait. A later page is asked for because the server has said that
    // there is more, and holding it would delay changes that are already there.
    const mayWait = !params.pageToken && params.imapWaitForChanges !== false
    const waitMs = mayWait && folderId.toUpperCase() === INBOX ? IMAP_INBOX_IDLE_WAIT_MS : 0
    // Set before the request, so that the usage event of a failed poll tells the right trigger as
    // well.
    probe.trigger = waitMs > 0 ? 'idle' : 'poll'
    log.debug('[MailApi] fetchChanges ->', {
      account: shortHash(accountId),
      folder: folderId,
      syncToken: cursor ? 'yes' : 'no',
      waitMs,
      limit,
    })
    const wait = new AbortController()
    // Only held requests are listed, one for each account. A later one takes the place of an
    // earlier one.
    if (waitMs > 0) waits.set(accountId, wait)
    const request = transport.post(
      action,
      PATH,
      {
        account_id: accountId,
        folder_id: folderId,
        limit,
        // Without its body, a message would show no preview until it is opened. Only changed messages come.
        include_body: true,
        sync_token: cursor,
        wait_ms: waitMs || undefined,
      },
      {
        timeout: params.timeoutMs ?? waitMs + REQUEST_TIMEOUT_MS,
        // A repeated wait would run into the next poll.
        maxRetries: waitMs > 0 ? 0 : 2,
        retryDelay: 1000,
        signal: AbortSignal.any([wait.signal, ...(signal ? [signal] : [])]),
      },
    )
    const client = await request
      .catch(error => {
        // An abort through the wait's own controller is an orderly end, and client stays
        // undefined. All other errors are thrown on, including an abort by the caller's signal
        // while the wait itself was not ended.
        if (!wait.signal.aborted) throw error
      })
      .finally(() => {
        // A newer poll may have put its own controller under this account. Removing that one would
        // make its wait impossible to find or end.
        if (waits.get(accountId) === wait) waits.delete(accountId)
      })
    // An ended wait looks like a poll without news. The cursor is returned as it was, so the next
    // poll starts from the same place and misses nothing.
    if (!client)
      return { added: [], updated: [], deleted: [], snoozeEvents: [], newHistoryId: cursor, pageToken: null }
    gates._assertNotThrottled(client, action)
    gates._assertOk5xx(client, action)
    gates._assertAccountAuthHealthy(client, accountId, action)
    // Runs before unwrapAnswer, so that a stale cursor gets its own code instead of a general one.
    assertCursorFresh(client, accountId, folderId)
    const answer = unwrapAnswer(client, action)
    clearAuthFailures(accountId)

    // Entries that cannot be parsed are left out, and so are deleted ids that are not text. One
    // bad entry does not fail the page.
    const added = wireList(answer.emails).flatMap(email => parseEmail(email, accountId) ?? [])
    const deleted = wireList(answer.deleted_ids).filter(id => typeof id === 'string')
    // Without a token in the answer the cursor stays where it was, which is fine as long as this
    // is the last page.
    const newHistoryId = filledText(answer.sync_token) ?? cursor
    const hasMore = answer.has_more === true
    // A caller reads on until pageToken is null, so the same cursor together with has_more would
    // make it fetch this page forever.
    if (hasMore && newHistoryId === cursor) {
      throw new MailApiError({
        message: 'IMAP sync response did not advance its continuation cursor',
        code: 'invalid_response',
      })
    }
    log.info('[MailApi] fetchChanges <-', {
      account: shortHash(accountId),
      folder: folderId,
      added: added.length,
      deleted: deleted.length,
      hasMore: hasMore ? 'yes' : 'no',
      idleUsed: Number(answer.idle_used === true),
      http: `#${client.logId}`,
    })
    const pageToken = hasMore ? newHistoryId : null
    return { added, updated: [], deleted, snoozeEvents: [], newHistoryId, pageToken }
  }

  // Chooses the route: the backend is asked only when the direct route has not served the request.
  // An error thrown by the direct route is not caught here.
  const fetchRouted = async (params: FetchChangesParams, probe: Probe): Promise<ChangesPage> => {
    const { accountId, folderId, limit, signal, historyId } = params
    // Stands before both routes, so a blocked account reaches neither the mail server nor the
    // backend.
    gates._assertNotAuthBlocked(accountId, action)
    const syncToken = params.pageToken || historyId
    const served = await direct._direct(accountId, action, imap => {
      // Replaces the profile from the resolver with that of the connection in use. If the direct
      // route never calls this, the resolver's value stays.
      probe.profile = nativeProfileOf(imap)
      // Asks for no bodies, unlike the request to the backend. pageOfDevice then strips the fields
      // that headers alone cannot fill.
      return imap.list({ folderId, limit, signal, syncToken, includeBody: false, priority: 'background' })
    })
    return served ? pageOfDevice(served.value) : fetchFromBackend(params, probe)
  }

  return {
    /**
     * Returns the request that waits for changes in the folder, or null. When it is aborted, the wait ends
     * without changes.
     */
    findWaitForNews: (accountId: string, folderId: string): AbortController | null =>
      (folderId.toUpperCase() === INBOX && waits.get(accountId)) || null,

    /** Ends all waits after the network was away, since their answers may never come. */
    endWaitsForNews(): void {
      for (const wait of waits.values()) wait.abort()
    },

    // Wraps the poll to send one usage event for its outcome, whether it succeeds or fails.
    async fetchChanges(params: FetchChangesParams): Promise<ChangesPage> {
      const { accountId, folderId = INBOX } = params
      const probe: Probe = { profile: resolvers.imapProfileOf(accountId), trigger: 'poll' }
      const start = performance.now()
      // A function, because the duration, the trigger and the profile are known only at the end.
      // Each call also changes the failure count of the folder, so it must run once for each poll.
      const outcome = (hasFailed: boolean) => ({
        ...probe,
        source: 'delta' as const,
        durationMs: performance.now() - start,
        attempt: countAttempt(accountId, folderId, hasFailed),
      })
      try {
        const page = await fetchRouted(params, probe)
        const newMessageCount = page.added.length
        MailTelemetry.imapSyncOutcome({ ...outcome(false), status: 'ok', folderCount: 1, newMessageCount })
        return page
      } catch (error) {
        const { code, classification, status } = classifyImapFailure(error)
        MailTelemetry.imapSyncOutcome({ ...outcome(true), status, errorCode: code, classification })
        // The error is passed on unchanged. The classification above serves only the usage event.
        throw error
      }
    },
  }
}
