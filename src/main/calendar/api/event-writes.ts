/*
 * Sends new, changed, deleted and forwarded events to the calendar server and turns its answers
 * into results or errors. A request body is built in the server's field names, with defaults for a
 * new event and with gaps for whatever a change does not touch. The answer is then read, and a log
 * entry records settings and counts instead of the texts a user wrote. When the connection is lost
 * during a change, a cancellation or a removal from one's own calendar, the event is read back to
 * find out what happened, and the first error stands unless that read settles it. Nothing is
 * remembered between calls.
 */
import {
  filledText,
  omitUndefined,
  recordOf,
  textOrNull,
  type WireRecord,
  wireText,
  wordOf,
} from '#shared/read-fields.ts'
import type {
  CalendarMutationResult,
  CreateEventParams,
  DeleteEventParams,
  ForwardEventParams,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'
import { CalendarApiError } from './errors.ts'
import { textAt } from './event-details.ts'
import { parseCalendarEvent } from './event-parser.ts'
import {
  _recurrenceBody,
  _recurrenceLogValue,
  attendeesForWire,
  guestPermissionsForWire,
  oooUpdateFieldsForWire,
  settingsForWire,
} from './event-wire-form.ts'
import { readAtProvider, readChange, readEarlierChange } from './repeated-change.ts'
import {
  _envelopeData,
  type CalendarApi,
  eventPath,
  type FinishedRequest,
  isNotFound,
  logCall,
  payloadOf,
  readAnswer,
  readDeletion,
} from './transport.ts'

const EVENTS = '/api/ai-calendar/events'

/** Undefined leaves it to the provider whether the guests get a mail. */
const notifyForWire = (notify: boolean | undefined): 'all' | 'none' | undefined => {
  if (notify === undefined) return undefined
  return notify ? 'all' : 'none'
}

/**
 * An error with a cause is taken to mean that no answer arrived, so the outcome is unknown. The
 * errors made below for refusals carry no cause, so a refusal does not lead to reading the event
 * back.
 */
const isUnanswered = (error: unknown): boolean =>
  error instanceof CalendarApiError && error.cause !== undefined

/**
 * Whether the event is gone. Providers can keep a cancelled meeting, and Google also marks events as cancelled that
 * were only removed.
 */
const isRemoved = (read: FinishedRequest, action: string, platform: string): boolean => {
  // An event that cannot be found counts as gone for every action and platform. The status matters
  // only if it is still there.
  if (isNotFound(read)) return true
  const isCancelled = parseCalendarEvent(payloadOf(recordOf(read.data)))?.status === 'cancelled'
  // A cancelled status proves a cancellation anywhere, but proves a removal from one's own
  // calendar only at Google. Elsewhere the meeting may have been cancelled by its organizer and
  // still be in the calendar, so the answer is false.
  return isCancelled && (action === 'cancelEvent' || platform === 'google')
}

/** Creates, changes and deletes events. Several changes of one event arrive in order if the caller waits for each. */
export const eventWrites = ({ transport }: CalendarApi) => {
  const _deletePersonal = async (params: DeleteEventParams): Promise<void> => {
    const { eventId, platform, deleteScope = 'single', calendarId, accountEmail, etag } = params
    // This way takes its parameters in the query and passes on neither a comment nor a mail
    // setting. It also does not use removeEvent, so a lost connection is simply an error for the
    // caller.
    const client = await transport.delete('deleteEvent', eventPath(eventId), {
      platform,
      delete_scope: deleteScope,
      calendar_id: filledText(calendarId),
      account_email: filledText(accountEmail),
      etag: filledText(etag),
    })
    readDeletion(client, 'deleteEvent')
    logCall('info', 'deleteEvent mode:personal', { event_id: eventId, platform, scope: deleteScope })
  }

  /**
   * Removes an event. After a lost connection the request is not repeated, because the guests would get a second mail:
   * the event itself is read to see whether it has worked.
   */
  const removeEvent = async (
    action: string,
    request: Promise<FinishedRequest>,
    event: DeleteEventParams,
  ): Promise<WireRecord> => {
    try {
      // The request is already running when it is passed in. Awaiting it inside the try block is
      // what brings its rejection to the check below.
      return readAnswer(await request, action)
    } catch (error) {
      if (!isUnanswered(error)) throw error
      // A failure of this read is swallowed on purpose, so that the caller sees the error of the
      // deletion and not that of the check.
      const read = await readAtProvider(transport, event).catch(() => undefined)
      if (!read || !isRemoved(read, action, event.platform)) throw error
      // The event is gone, but the server's answer is lost. The empty record lets the caller go
      // on, and a cancellation then logs its comment delivery as none.
      return {}
    }
  }

  const _cancelEvent = async (params: DeleteEventParams): Promise<void> => {
    const { eventId, platform, deleteScope = 'single', notifyAttendees } = params
    // The etag is sent for caldav only; for other platforms it is dropped even if the caller gave
    // one. A comment of nothing but spaces is trimmed to empty and left out.
    const body = omitUndefined({
      scope: deleteScope,
      etag: platform === 'caldav' ? filledText(params.etag) : undefined,
      calendar_id: filledText(params.calendarId),
      account_email: filledText(params.accountEmail),
      send_updates: notifyForWire(notifyAttendees),
      comment: filledText(params.comment?.trim()),
    })
    const request = transport.post('cancelEvent', eventPath(eventId, '/cancel'), {
      query: { platform },
      body,
    })
    const data = _envelopeData(await removeEvent('cancelEvent', request, params))
    logCall('info', 'deleteEvent mode:cancel-for-all', {
      event_id: eventId,
      platform,
      notify: notifyAttendees ?? 'default',
      scope: deleteScope,
      comment_delivery: textOrNull(data.comment_delivery) ?? 'none',
    })
  }

  const _removeFromMyCalendar = async (params: DeleteEventParams): Promise<void> => {
    const { eventId, platform, deleteScope = 'single', etag, calendarId, accountEmail } = params
    // These two fields matter for caldav alone. For another platform the spread below gets false
    // and adds nothing, so a deleteScope of 'following' is not sent to Google.
    const ofCaldav = { scope: deleteScope, etag: filledText(etag) }
    const body = omitUndefined({
      platform,
      ...(platform === 'caldav' && ofCaldav),
      calendar_id: filledText(calendarId),
      account_email: filledText(accountEmail),
    })
    // The platform goes out twice, in the query and in the body, unlike in a cancellation, where
    // the query alone has it.
    const request = transport.post('removeFromMyCalendar', eventPath(eventId, '/remove-from-my-calendar'), {
      query: { platform },
      body,
    })
    await removeEvent('removeFromMyCalendar', request, params)
    logCall('info', 'deleteEvent mode:remove-from-mine', { event_id: eventId, platform })
  }

  return {
    async createEvent(params: CreateEventParams): Promise<CalendarMutationResult> {
      const { platform, notifyAttendees, onlineMeetingProvider, reminder, recurrence } = params
      const client = await transport.post('createEvent', EVENTS, { body: createBody(params) })
      const result = _readMutationResult(readAnswer(client, 'createEvent'))
      logCall('info', 'createEvent', {
        platform,
        notify: notifyAttendees ?? 'default',
        recurrence: _recurrenceLogValue(recurrence),
        reminder: reminder?.mode ?? 'keep',
        online_meeting: params.addOnlineMeeting ?? 'omit',
        provider: onlineMeetingProvider || 'native',
        guest_permissions: permissionNames(params),
        has_meeting_url: hasMeetingUrl(result),
      })
      return result
    },

    async updateEvent(params: UpdateEventParams): Promise<CalendarMutationResult> {
      const { eventId, platform, editScope = 'single', notifyAttendees, attendeeChanges, reminder } = params
      // An undefined send_updates stands for no choice by the user, which differs from 'none', the
      // explicit wish to send no mail.
      const query = { platform, edit_scope: editScope, send_updates: notifyForWire(notifyAttendees) }
      // Computed before the method is chosen, because the fields that survive the conversion
      // decide it: an unknown decline mode leaves an empty record and does not by itself require
      // PATCH.
      const outOfOffice = oooUpdateFieldsForWire(params)
      const body = { ...updateBody(params), ...outOfOffice }
      // Older servers know only PUT, and would read a change of some guests as the whole list.
      const needsPatch = Boolean(attendeeChanges) || Object.keys(outOfOffice).length > 0
      // The chosen function is called without its object, so patch and put of the transport must
      // not depend on "this".
      const send = needsPatch ? transport.patch : transport.put
      let client: Awaited<ReturnType<typeof send>>
      try {
        client = await send('updateEvent', eventPath(eventId), { query, body })
      } catch (error) {
        // Only an unanswered request is looked up. If that read fails or yields nothing, the value
        // is null and the original error is thrown.
        const unanswered = isUnanswered(error)
          ? await readChange(transport, params, body).catch(() => null)
          : null
        if (unanswered) return unanswered
        throw error
      }
      // This has to come before the status check: if it yields a result, the update ends as a
      // success even though the answer may have an error status.
      const earlier = await readEarlierChange(transport, { client, params, body })
      if (earlier) return earlier
      // The HTTP status is checked before the body is read, so a 409 whose body says conflict is
      // reported as provider_error. A refusal inside an answer below 400 is left to readAnswer,
      // which keeps the server's own code.
      if (client.status >= 400) {
        // A 405 has this special meaning only if single guests were to be changed. A PATCH for
        // out-of-office settings alone that ends in 405 is a provider_error.
        const isUnsupported = Boolean(attendeeChanges) && client.status === 405
        const code = isUnsupported ? 'attendee_changes_unsupported' : 'provider_error'
        throw new CalendarApiError(`Calendar update failed (HTTP ${client.status})`, client.status, code)
      }
      const result = _readMutationResult(readAnswer(client, 'updateEvent'))
      logCall('info', 'updateEvent', {
        event_id: eventId,
        platform,
        scope: editScope,
        notify: notifyAttendees ?? 'default',
        recurrence: _recurrenceLogValue(params.recurrence),
        reminder: reminder?.mode ?? 'keep',
        online_meeting: params.addOnlineMeeting ?? 'omit',
        guest_permissions: permissionNames(params),
        has_meeting_url: hasMeetingUrl(result),
      })
      return result
    },

    deleteEvent(params: DeleteEventParams): Promise<void> {
      if (params.deleteMode === 'cancel-for-all') return _cancelEvent(params)
      if (params.deleteMode === 'remove-from-mine') return _removeFromMyCalendar(params)
      // Any other mode, and a missing one, ends here, so leaving out deleteMode deletes the event
      // without cancelling it for the guests.
      return _deletePersonal(params)
    },

    async forwardEvent(params: ForwardEventParams): Promise<CalendarMutationResult> {
      const { eventId, platform, recipients, comment, accountEmail, inPlace } = params
      // Without inPlace neither a scope nor a calendar is sent. Unlike the comment of a
      // cancellation, this one is not trimmed.
      const body = omitUndefined({
        recipients: recipients.map(email => ({ email })),
        comment: filledText(comment),
        from_account: filledText(accountEmail),
        scope: inPlace?.scope,
        calendar_id: filledText(inPlace?.calendarId),
      })
      const client = await transport.post('forwardEvent', eventPath(eventId, '/forward'), {
        query: { platform },
        body,
      })
      const answer = readAnswer(client, 'forwardEvent')
      // Only an explicit false is a refusal; an answer without this field counts as a success.
      // This check follows readAnswer because such an answer can pass it, as { success: false }
      // does.
      if (answer.success === false) {
        const { message, status } = answer
        throw new CalendarApiError(
          wireText(message) || 'forwardEvent failed',
          typeof status === 'number' ? status : -1,
          textOrNull(answer.error_code) ?? 'provider_error',
        )
      }
      const effect = wordOf(
        ['invitation_sent', 'attendees_added', 'already_invited'] as const,
        _envelopeData(answer).effect,
      )
      logCall('info', 'forwardEvent', {
        event_id: eventId,
        platform,
        recipients: recipients.length,
        in_place: inPlace !== undefined,
        scope: inPlace?.scope ?? 'omit',
        effect: effect ?? 'none',
      })
      return omitUndefined({ ..._readMutationResult(answer), forwardEffect: effect })
    },
  }
}

/**
 * Unlike a change, a new event names its basic fields even when they are empty, as null, false or
 * a default such as 'primary' and 'UTC'. Optional settings are left out if they are empty.
 */
const createBody = (params: CreateEventParams): WireRecord => {
  const { recurrence, oooAutoDecline = 'none', oooDeclineMessage } = params
  // Built for every event but spread into the body for the out-of-office type alone, so these
  // settings are ignored for an ordinary event, even if the caller gave them.
  const outOfOffice = {
    event_type: 'out_of_office',
    all_day: params.oooAllDay === true,
    ooo_auto_decline: oooAutoDecline,
    ooo_decline_message: filledText(oooDeclineMessage?.trim()),
  }
  return omitUndefined({
    calendar_id: params.calendarId || 'primary',
    platform: params.platform,
    title: params.title ?? '',
    description: params.description ?? null,
    location: params.location ?? null,
    start_time: params.startTime ?? null,
    end_time: params.endTime ?? null,
    timezone: params.timezone || 'UTC',
    is_all_day: params.isAllDay === true,
    attendees: attendeesForWire(params.attendees),
    account_email: params.accountEmail ?? null,
    recurrence: recurrence ? _recurrenceBody(recurrence) : null,
    add_online_meeting: params.addOnlineMeeting === true,
    draft_id: params.draftId ?? null,
    description_content_type: filledText(params.descriptionContentType),
    online_meeting_provider: filledText(params.onlineMeetingProvider),
    send_updates: notifyForWire(params.notifyAttendees),
    color_id: filledText(params.colorId),
    ...settingsForWire({ ...params, ...params.guestPermissions }),
    ...(params.eventType === 'out_of_office' && outOfOffice),
  })
}

/** Sends only what has changed: the server keeps every field that is not sent. */
const updateBody = (params: UpdateEventParams): WireRecord => {
  const { recurrence, colorId, attendees } = params
  // A null description is treated like a missing one and keeps the old text, while '' is sent and
  // empties it. The content type is tied to it, so it never goes out without a description.
  const description = params.description ?? undefined
  // Undefined means unchanged and is dropped, but null and '' survive and act as values. A
  // recurrence of null is therefore sent and clears the repetition, and a colorId of null is sent
  // as ''. The guest permissions are spread to the top level because settingsForWire looks for
  // them next to the reminder.
  return omitUndefined({
    etag: filledText(params.etag),
    title: params.title,
    description,
    description_content_type:
      description === undefined ? undefined : filledText(params.descriptionContentType),
    location: params.location ?? undefined,
    start_time: filledText(params.startTime),
    end_time: filledText(params.endTime),
    timezone: filledText(params.timezone),
    calendar_id: filledText(params.calendarId),
    is_all_day: params.isAllDay ?? undefined,
    attendees: attendees ? attendeesForWire(attendees) : undefined,
    attendee_changes: params.attendeeChanges ?? undefined,
    account_email: filledText(params.accountEmail),
    color_id: colorId === null ? '' : colorId,
    add_online_meeting: params.addOnlineMeeting,
    online_meeting_provider: filledText(params.onlineMeetingProvider),
    recurrence: recurrence ? _recurrenceBody(recurrence) : recurrence,
    ...settingsForWire({ ...params, ...params.guestPermissions }),
  })
}

/**
 * Reads the result of a change. Without the event it is a success all the same: the next read of the window brings it.
 */
const _readMutationResult = (answer: WireRecord): CalendarMutationResult => {
  const data = _envelopeData(answer)
  // Missing parts do not fail the change: without an event_id the id is '', without any link the
  // link is '', and an event that cannot be parsed leaves its key out.
  return omitUndefined({
    eventId: wireText(data.event_id),
    htmlLink: textAt(data, 'html_link', 'web_link') ?? '',
    event: parseCalendarEvent(data.event) ?? undefined,
  })
}

const hasMeetingUrl = ({ event }: CalendarMutationResult): boolean => Boolean(event?.meetingInfo?.meetingUrl)

/**
 * Lists the permissions that are set, in the server's names and without their values: {
 * guestsCanModify: false } gives "guests_can_modify". If none is set, the text is 'omit'.
 */
const permissionNames = ({ guestPermissions }: Pick<UpdateEventParams, 'guestPermissions'>): string =>
  Object.keys(guestPermissionsForWire(guestPermissions)).join(',') || 'omit'
