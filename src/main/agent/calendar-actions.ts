// Carries out the calendar action of a card that the user has confirmed.

import type { CalendarService } from '#main/calendar/calendar-service.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isCalendarWriteSource } from '#shared/calendar/constants.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { CalendarConfirmResult, QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type { AttendeeInput, RecurringScope } from '#shared/types/calendar-event.ts'

/**
 * Names just the methods that the actions call. The feature is a function, so its value is read
 * when a forward is confirmed and not when the services are put together.
 */
export type CalendarActionServices = Readonly<{
  calendarService: Pick<
    CalendarService,
    'createEvent' | 'updateEvent' | 'respondEvent' | 'forwardEvent' | 'deleteEvent'
  >
  userInfo: Readonly<{ isCalendarForwardInPlaceEnabled: () => boolean }>
}>

export const calendarActionOperations = ({
  calendarActions,
}: Readonly<{ calendarActions?: CalendarActionServices }>) => ({
  /** Refuses impossible actions before anything is sent. Refusals by the calendar keep their code. */
  async confirmCalendar(confirmed: QorcalConfirmPayload): Promise<CalendarConfirmResult> {
    // The operations can be built without a calendar. The lack of one shows only here, as a
    // rejected promise.
    if (!calendarActions) throw new Error('confirmCalendar: calendar mutation service unavailable')
    return dispatch(calendarActions, confirmed)
  },
})

/**
 * Most actions below are not async and can throw at once. Because this function is async, the
 * caller gets those errors as rejections too.
 */
const dispatch = async (
  services: CalendarActionServices,
  confirmed: QorcalConfirmPayload,
): Promise<CalendarConfirmResult> => {
  // Cards may write "Google". The lower-case name is checked and then copied into the request,
  // because the comparisons with 'caldav' below depend on it.
  const platform = confirmed.platform.toLowerCase()
  if (!isCalendarWriteSource(platform))
    throw new Error(`confirmCalendar: unsupported calendar provider "${platform}"`)
  const request = { ...confirmed, platform }
  switch (request.action) {
    case 'create':
      return createEvent(services, request)
    case 'respond':
      return respondToEvent(services, request)
    case 'modify':
      return updateEvent(services, request)
    case 'forward':
      return forwardEvent(services, request)
    case 'delete':
      return deleteEvent(services, request)
    // The payload comes from a window, so its type does not guarantee a known action. "destroy",
    // for example, ends here and not in one of the calls above.
    default:
      throw new Error(
        `confirmCalendar: unsupported calendar action "${String(request.action)}" — refusing to dispatch a calendar mutation`,
      )
  }
}

const createEvent = ({ calendarService }: CalendarActionServices, request: QorcalConfirmPayload) => {
  // `draftId` stays in `event` and so reaches the service, which lets a repeated confirmation find
  // the event that it has already created.
  const { account, calendarId, timezone, ...event } = request
  return calendarService.createEvent(
    omitUndefined({
      ...event,
      calendarId: calendarId ?? undefined,
      timezone: timezone ?? undefined,
      accountEmail: account,
    }),
  )
}

/**
 * Missing fields stay unchanged, and so do texts and times that are null. An empty text or a null rule clears the
 * field.
 */
const updateEvent = ({ calendarService }: CalendarActionServices, request: QorcalConfirmPayload) => {
  // Takes out the fields whose null means "unchanged", so that null can become undefined and be
  // omitted. Whatever stays in `changes` keeps its null or empty text: `recurrence: null` goes on
  // and removes the rule, while `startTime: null` is left out.
  const { etag, startTime, endTime, timezone, calendarId, scope, ...changes } = request
  return calendarService.updateEvent(
    omitUndefined({
      ...changes,
      ...eventOf(request),
      editScope: scope,
      etag: etag ?? undefined,
      startTime: startTime ?? undefined,
      endTime: endTime ?? undefined,
      timezone: timezone ?? undefined,
      calendarId: calendarId ?? undefined,
    }),
  )
}

const respondToEvent = ({ calendarService }: CalendarActionServices, request: QorcalConfirmPayload) => {
  const { platform, response = 'accepted', etag } = request
  // Runs before the service is called, so a refused scope sends nothing. A missing scope stays
  // missing.
  const scope = requireOneOrAll(request.scope, 'RSVP')
  return calendarService.respondEvent(
    omitUndefined({
      ...eventOf(request),
      response: response === 'tentative' || response === 'declined' ? response : 'accepted',
      scope,
      etag: platform === 'caldav' ? (etag ?? undefined) : undefined,
    }),
  )
}

const forwardEvent = (
  { calendarService, userInfo }: CalendarActionServices,
  request: QorcalConfirmPayload,
) => {
  if (request.platform === 'caldav') throw new Error('CalDAV forwarding is unavailable')
  const { attendees = [], calendarId = null, forwardInPlace } = request
  // Both the card and the feature must ask for it. If the feature is off, the forward still takes
  // place, but as an ordinary one: `scope` and `calendarId` are dropped, and the log says so.
  const isInPlace = forwardInPlace === true && userInfo.isCalendarForwardInPlaceEnabled()
  if (forwardInPlace && !isInPlace) getLogger('main').warn('Forward in place dropped reason:flag_off')
  // A missing scope means 'single' here. 'following' is refused only in this branch, since an
  // ordinary forward has no scope.
  const inPlace = isInPlace
    ? { scope: requireOneOrAll(request.scope, 'forward') ?? 'single', calendarId }
    : undefined
  return calendarService.forwardEvent(
    omitUndefined({ ...eventOf(request), recipients: attendees.map(addressOf), inPlace }),
  )
}

const deleteEvent = async ({ calendarService }: CalendarActionServices, request: QorcalConfirmPayload) => {
  const event = eventOf(request)
  await calendarService.deleteEvent(
    omitUndefined({
      ...event,
      calendarId: request.calendarId ?? undefined,
      deleteScope: request.scope,
      etag: request.etag ?? undefined,
      deleteMode: request.deleteMode,
      notifyAttendees: request.notifyAttendees,
      comment: request.comment,
    }),
  )
  // The result repeats the id from the request and has no link, because the event is gone.
  return { eventId: event.eventId, htmlLink: '' }
}

/**
 * Identifies the event for all actions except creation. Callers that also spread the request put
 * this after it, so that these values win.
 */
const eventOf = ({ eventId, platform, account }: QorcalConfirmPayload) => ({
  eventId: eventId ?? '',
  platform,
  accountEmail: account ?? undefined,
})

/**
 * Returns a narrower type, so the compiler keeps 'following' out of the calls that cannot handle
 * it. Each caller decides what a missing scope means.
 */
const requireOneOrAll = (scope: RecurringScope | undefined, what: string): 'single' | 'all' | undefined => {
  if (scope === 'following') throw new Error(`confirmCalendar: ${what} following scope is unavailable`)
  return scope
}

/**
 * Forwarding takes bare addresses, so details such as `optional` are lost.
 */
const addressOf = (attendee: AttendeeInput): string =>
  typeof attendee === 'string' ? attendee : attendee.email
