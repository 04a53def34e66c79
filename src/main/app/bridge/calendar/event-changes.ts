// Carries out the user's changes to events. The log and the usage events contain only the status of a failure, because
// its message can name people and meetings.

import { CalendarApiError } from '#main/calendar/api/errors.ts'
import type { CalendarService } from '#main/calendar/calendar-service.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { isCalendarWriteSource } from '#shared/calendar/constants.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import type {
  CalendarMutationResult,
  RespondEventParams,
  RsvpResult,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'

/**
 * Just the two methods used below, so a caller can pass any object that has them.
 */
type CalendarChanges = Pick<CalendarService, 'updateEvent' | 'respondEvent'>

/**
 * The check stands outside the `try`, so a refused request throws without any usage event and
 * never reaches the calendar service. After that the outcome is reported, and a failure is thrown
 * again for the caller to answer.
 */
export const updateEvent = async (
  calendar: CalendarChanges,
  change: UpdateEventParams,
): Promise<CalendarMutationResult> => {
  requireWritable('updateEvent', change)
  const { platform, editScope, addOnlineMeeting } = change
  try {
    const result = await calendar.updateEvent(change)
    // Choices that the request leaves out are counted under a name of their own: no `editScope`
    // becomes 'single', no `addOnlineMeeting` becomes 'omit'. Of the meeting address, only its
    // presence is sent.
    trackEvent('calendar_event_modify_succeeded', {
      platform,
      scope: editScope ?? 'single',
      online_meeting: addOnlineMeeting ?? 'omit',
      has_meeting_url: Boolean(result.event?.meetingInfo?.meetingUrl),
    })
    return result
  } catch (error) {
    trackEvent('calendar_event_modify_failed', { platform, reason: reasonOf(error) })
    throw error
  }
}

/**
 * Works in the same order as `updateEvent`: check, call, report. The scope that was asked for and
 * the one that was applied are reported separately, because the service can answer with another
 * one.
 */
export const respondEvent = async (
  calendar: CalendarChanges,
  answer: RespondEventParams,
): Promise<RsvpResult> => {
  requireWritable('respondEvent', answer)
  const { platform, response, scope, comment } = answer
  // Worked out before the call because both the success and the failure event need it. A comment
  // of only spaces counts as no note, and the text itself is not reported.
  const hasNote = textOf(comment).trim() !== ''
  try {
    const result = await calendar.respondEvent(answer)
    const { appliedScope, exceptionsAnswered, exceptionsFailed, exceptionsComplete } = result
    // A count of -1 means that the result had no such list, while 0 means an empty one. With two
    // exceptions answered and no list of failures, the counts are 2 and -1.
    trackEvent('calendar_event_rsvp_succeeded', {
      platform,
      response,
      has_note: hasNote,
      requested_scope: scope ?? 'default',
      applied_scope: appliedScope ?? 'unknown',
      exceptions_answered: exceptionsAnswered?.length ?? -1,
      exceptions_failed: exceptionsFailed?.length ?? -1,
      exceptions_complete: String(exceptionsComplete ?? 'unknown'),
    })
    return result
  } catch (error) {
    trackEvent('calendar_event_rsvp_failed', { platform, reason: reasonOf(error), has_note: hasNote })
    throw error
  }
}

/** Refuses events of subscribed calendars, which are read-only. */
const requireWritable = (operation: string, event: unknown): void => {
  // The value is read as unknown input despite the types of the callers, since it comes from a
  // window. A missing id and a platform that cannot be written to give the same message.
  const { eventId, platform } = recordOf(event)
  if (!textOf(eventId) || !isCalendarWriteSource(textOf(platform)))
    throw new Error(`${channelOf('calendar', operation)}: eventId/platform required`)
}

/**
 * A `CalendarApiError` with status 404 gives '404'; every other error gives 'unknown', so no
 * message text gets into the usage events.
 */
const reasonOf = (error: unknown): string =>
  error instanceof CalendarApiError ? String(error.status) : 'unknown'
