// Scheduled messages wait on the server. They do not use the operation queue, whose retries are for messages
// that are due now.

import { wireTime } from '#main/foundation/absolute-time.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, firstOf, idText, recordOf, wireList, wireText } from '#shared/read-fields.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type {
  CancelScheduledOutcome,
  CancelScheduledResult,
  ScheduledEmail,
  ScheduleResult,
} from '#shared/types/scheduled-email.ts'
import { EMAILS_PATH } from '../actions/single-actions.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { type FinishedRequest, unwrapAnswer } from '../transport/envelope.ts'
import { parseScheduledEmail } from '../wire/scheduled-email.ts'
import { _composeWireBody } from './compose-body.ts'

type ScheduledQuery = Readonly<{
  accountId: string
  accountEmail: string
  provider: string
  limit?: number | undefined
}>

/**
 * Applies when a query gives no limit. A limit of 0 is passed on as it is.
 */
export const MOST_LISTED_SENDS = 100
const TOO_MANY_CODE = 'too_many_scheduled_sends'

/**
 * The keys are in upper case because `readCancelAnswer` converts the status before the lookup. The
 * empty key stands for a refusal that names no status, which is taken as a send in progress.
 * `cancelled` is excluded from the values, since only a 200 answer may report it.
 */
const OUTCOMES_BY_STATUS: ReadonlyMap<string, Exclude<CancelScheduledOutcome, 'cancelled'>> = new Map([
  ['SUCCESS', 'alreadySent'],
  ['CANCELLED', 'alreadyCancelled'],
  ['RUNNING', 'sendingNow'],
  ['', 'sendingNow'],
  ['FAILED', 'sendFailed'],
])

const log = getLogger('main')

/**
 * Scheduling and listing reject when they fail, whereas cancelling turns a failure into an outcome
 * that the caller has to inspect.
 */
export const scheduledSends = ({ transport, gates }: MailApi) => ({
  async scheduleEmail(data: ComposeEmailData): Promise<ScheduleResult> {
    const action = 'scheduleEmail'
    const { scheduledTime } = data
    if (!scheduledTime) throw new Error('scheduleEmail requires scheduledTime (ISO-8601 UTC)')
    const body = { ..._composeWireBody(data), scheduled_at: scheduledTime }
    const client = await transport.post(action, `${EMAILS_PATH}/schedule-send`, body)
    // This has to run before the general throttle check, which would otherwise get the 429 first
    // and hide that the limit on pending messages was reached.
    assertRoomForMore(client)
    gates._assertNotThrottled(client, action)
    const answer = unwrapAnswer(client, action)
    // When the answer holds no readable time, the requested one is returned in its place.
    return {
      scheduledActionId: idText(answer.scheduled_action_id),
      scheduledAt: wireTime(answer.scheduled_at) ?? scheduledTime,
      platform: wireText(answer.platform),
    }
  },

  async listScheduledEmails(query: ScheduledQuery): Promise<readonly ScheduledEmail[]> {
    const action = 'listScheduledEmails'
    const client = await transport.get(action, `${EMAILS_PATH}/scheduled`, {
      limit: query.limit ?? MOST_LISTED_SENDS,
      account_id: query.accountId,
      account_email: query.accountEmail,
      provider: query.provider,
    })
    gates._assertNotThrottled(client, action)
    const rows = firstOf(unwrapAnswer(client, action), 'emails', 'scheduled_actions')
    // The null for an unreadable row becomes an empty array, which `flatMap` removes, so one bad
    // record does not cost the caller the whole list.
    return wireList(rows).flatMap(row => parseScheduledEmail(row) ?? [])
  },

  /** Never rejects. A repeated cancel may return "cancelled" again. */
  async cancelScheduledSend(actionId: string): Promise<CancelScheduledResult> {
    const action = 'cancelScheduledSend'
    try {
      const body = { scheduled_action_id: actionId }
      // The answer is awaited and read inside the `try`, so an error in reading it also ends as
      // `error`.
      return readCancelAnswer(await transport.post(action, `${EMAILS_PATH}/scheduled/cancel`, body), actionId)
    } catch (error) {
      log.warn(`[MailApi] ${action} transport_error`, { actionId, reason: error })
      return { outcome: 'error' }
    }
  },
})

/** This 429 does not go away with time. */
const assertRoomForMore = ({ status, data }: FinishedRequest): void => {
  const body = recordOf(data)
  // Both the status and the code must match. Another 429 passes through here and is left to the
  // throttle check.
  if (status !== 429 || body.error_code !== TOO_MANY_CODE) return
  log.warn('[MailApi] scheduleEmail rejected http:429', { errorCode: TOO_MANY_CODE })
  throw new MailApiError({
    message: filledText(body.message) ?? 'Too many scheduled emails pending',
    code: TOO_MANY_CODE,
    httpStatus: 429,
  })
}

/**
 * A 409 means that the message can no longer be cancelled, and its status tells why: "running"
 * becomes `RUNNING` and gives `sendingNow`, while an unlisted "queued" gives `notCancelableOther`.
 * A 200 without `cancelled: true` falls through to `error`, so the caller is not told that the
 * message was stopped.
 */
const readCancelAnswer = ({ status, data }: FinishedRequest, actionId: string): CancelScheduledResult => {
  const body = recordOf(data)
  // The email is null when the answer does not include a readable one, and the cancel still
  // counts.
  if (status === 200 && body.cancelled === true)
    return { outcome: 'cancelled', email: parseScheduledEmail(body.email) }
  // A page of the gateway says nothing about the message, which would still be sent.
  if (status === 404 && isRecord(data)) return { outcome: 'gone' }
  if (status === 409)
    return {
      outcome: OUTCOMES_BY_STATUS.get(idText(body.current_status).toUpperCase()) ?? 'notCancelableOther',
    }
  log.warn('[MailApi] cancelScheduledSend unexpected_status', { actionId, httpStatus: status })
  return { outcome: 'error' }
}
