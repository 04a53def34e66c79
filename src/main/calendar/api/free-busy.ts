// Finds out when the guests of a meeting are free. Entries that cannot be read count as busy or unknown, never as free.

import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  omitUndefined,
  type WireRecord,
  wireList,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  AttendeeFreeBusyParams,
  AttendeeFreeBusyResult,
  FreeBusyBlock,
  FreeBusySchedule,
  FreeBusySuggestion,
} from '#shared/types/calendar-accounts.ts'
import { CalendarApiError } from './errors.ts'
import {
  _envelopeData,
  type CalendarApi,
  logCall,
  type ReadOptions,
  readAnswer,
  requestOptions,
} from './transport.ts'

/**
 * Limits how many characters of a failed answer's body go into the error message.
 */
const QUOTED_LENGTH = 200

export const freeBusy = ({ transport }: CalendarApi) => ({
  // Sends one request for all attendees and sorts the answer in three steps: an HTTP failure
  // throws, a refusal by throttling becomes an empty result, and the rest goes through readAnswer
  // and the parsers below. Callers therefore have to look at `throttled` as well as catch errors.
  async getAttendeeFreeBusy(
    params: AttendeeFreeBusyParams,
    options: ReadOptions = {},
  ): Promise<AttendeeFreeBusyResult> {
    const { platform, attendees, date, timezone, accountEmail, durationMinutes } = params
    const action = 'getAttendeeFreeBusy'
    // An undefined duration drops out of the body. A missing or empty account becomes null and is
    // still sent.
    const body = omitUndefined({
      platform,
      attendees,
      date,
      timezone,
      account_email: accountEmail || null,
      duration_minutes: durationMinutes,
    })
    const path = '/api/ai-calendar/attendees/free-busy'
    const client = await transport.post(action, path, { body }, requestOptions(options))
    const { ok, status, dataAsText } = client
    // This has to come before the body is interpreted, since a failed response can carry a body
    // with status 0.
    if (!ok) {
      const message = `${action}: HTTP ${status} ${dataAsText.slice(0, QUOTED_LENGTH)}`
      throw new CalendarApiError(message, status, 'freebusy-http-error')
    }
    // Has to run before readAnswer, for which a nonzero status is a failure. The total is taken
    // from the question, so two attendees give 0 of 2 queried.
    if (isThrottled(client.data)) {
      logCall('warn', 'attendee_free_busy throttled', { platform, attendees: attendees.length })
      return {
        schedules: [],
        suggestions: [],
        queried: 0,
        total: attendees.length,
        coverage: 'partial',
        throttled: true,
      }
    }
    const result = _readAttendeeFreeBusy(_envelopeData(readAnswer(client, action)))
    const { queried, total, coverage, throttled } = result
    logCall('info', 'attendee_free_busy', { platform, queried, total, coverage, throttled })
    return result
  },
})

/** Whether the provider has refused the whole request for now. */
const isThrottled = (answer: unknown): boolean =>
  isRecord(answer) && typeof answer.status === 'number' && answer.status !== 0 && answer.throttled === true

/**
 * Builds a result from whatever can be read. Missing counts fall back to the number of readable
 * schedules, and coverage is 'full' just for that exact word, so a new or damaged value never
 * promises too much.
 */
const _readAttendeeFreeBusy = (data: WireRecord): AttendeeFreeBusyResult => {
  // A null from the parser becomes an empty list, which flatMap removes, so one bad row does not
  // cost the others.
  const schedules = wireList(data.schedules).flatMap(row => parseSchedule(row) ?? [])
  return {
    schedules,
    suggestions: wireList(data.suggestions).flatMap(row => parseSuggestion(row) ?? []),
    queried: finiteNumber(data.queried) ?? schedules.length,
    total: finiteNumber(data.total) ?? schedules.length,
    coverage: data.coverage === 'full' ? 'full' : 'partial',
    throttled: data.throttled === true,
  }
}

/**
 * A row without an email cannot be matched to a guest and is dropped. Any status except 'known'
 * becomes 'unknown'.
 */
const parseSchedule = (row: unknown): FreeBusySchedule | null => {
  if (!isRecord(row)) return null
  const email = filledText(row.email)
  if (!email) return null
  return {
    email,
    status: row.status === 'known' ? 'known' : 'unknown',
    blocks: wireList(row.blocks).flatMap(block => parseBlock(block) ?? []),
  }
}

const parseBlock = (row: unknown): FreeBusyBlock | null => {
  if (!isRecord(row) || typeof row.start !== 'string' || typeof row.end !== 'string') return null
  // A block with an unfamiliar status still takes up time, so 'away' becomes 'busy'.
  const status = wordOf(['busy', 'tentative', 'oof', 'working_elsewhere'], row.status) ?? 'busy'
  return { status, start: row.start, end: row.end }
}

/**
 * Needs both times as text, because half a slot cannot be offered. The mark for unusual hours is
 * set by a literal true and is false if the field is missing.
 */
const parseSuggestion = (row: unknown): FreeBusySuggestion | null => {
  if (!isRecord(row) || typeof row.start !== 'string' || typeof row.end !== 'string') return null
  return { start: row.start, end: row.end, outsideUsualHours: row.outside_usual_hours === true }
}
