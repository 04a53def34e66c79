/*
 * Passes the page's scheduling calls on to the calendar API service, one operation to one method.
 * Both groups of handlers go through answerCalendar, which logs a failure and answers the page, so
 * no handler catches errors itself. The calling window is ignored: an operation depends only on
 * its arguments and the service.
 */
import type { CalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { answerCalendar } from './answer-calendar.ts'

type Booking = Readonly<{ calendarApi: CalendarApiService }>

/** Handles the user's own links, their hours and their bookings. */
const linkHandlers = ({ calendarApi: api }: Booking) =>
  answerCalendar({
    schedulingLinkInfo: () => api.getSchedulingLinkInfo(),
    listSchedulingEventTypes: () => api.listSchedulingEventTypes(),
    getSchedulingEventType: (_window, id) => api.getSchedulingEventType(id),
    createSchedulingEventType: (_window, eventType) => api.createSchedulingEventType(eventType),
    // The id stands apart from the changes, so the changes need not name their target.
    updateSchedulingEventType: (_window, id, changes) => api.updateSchedulingEventType(id, changes),
    deleteSchedulingEventType: (_window, id) => api.deleteSchedulingEventType(id),
    listSchedulingVideoProviders: (_window, calendarId) => api.listSchedulingVideoProviders(calendarId),

    listSchedulingSchedules: () => api.listSchedulingSchedules(),
    createSchedulingSchedule: (_window, schedule) => api.createSchedulingSchedule(schedule),
    updateSchedulingSchedule: (_window, id, changes) => api.updateSchedulingSchedule(id, changes),
    deleteSchedulingSchedule: (_window, id) => api.deleteSchedulingSchedule(id),

    listSchedulingBookings: (_window, query) => api.listSchedulingBookings(query),
    cancelSchedulingBooking: (_window, id, reason) => api.cancelSchedulingBooking(id, reason),
  })

/** Handles who takes part in the user's links, and in those of others. */
const hostHandlers = ({ calendarApi: api }: Booking) =>
  answerCalendar({
    // Hosts belong to an event type, so its id comes first in the calls that change them.
    inviteSchedulingHost: (_window, eventTypeId, invitation) =>
      api.inviteSchedulingHost(eventTypeId, invitation),
    updateSchedulingHostRole: (_window, eventTypeId, host, change) =>
      api.updateSchedulingHostRole(eventTypeId, host, change),
    removeSchedulingHost: (_window, eventTypeId, host) => api.removeSchedulingHost(eventTypeId, host),
    listSchedulingHostInvites: () => api.listSchedulingHostInvites(),
    // An answer names the invitation alone; the event type is not passed.
    respondSchedulingHostInvite: (_window, inviteId, response) =>
      api.respondSchedulingHostInvite(inviteId, response),

    lookupSchedulingCohost: (_window, address) => api.lookupSchedulingCohost(address),
    addSchedulingCohost: (_window, eventTypeId, invitation) =>
      api.addSchedulingCohost(eventTypeId, invitation),
    // Once added, a cohost is named by the event type and the host key together, here and in the
    // two calls below.
    setSchedulingCohostCheck: (_window, eventTypeId, hostKey, check) =>
      api.setSchedulingCohostCheck(eventTypeId, hostKey, check),
    resendSchedulingCohostInvite: (_window, eventTypeId, hostKey) =>
      api.resendSchedulingCohostInvite(eventTypeId, hostKey),
    getSchedulingCohostInviteLink: (_window, eventTypeId, hostKey) =>
      api.getSchedulingCohostInviteLink(eventTypeId, hostKey),

    listSchedulingCohosting: () => api.listSchedulingCohosting(),
    setSchedulingCohostSchedule: (_window, schedule) => api.setSchedulingCohostSchedule(schedule),
    leaveSchedulingCohost: (_window, membership) => api.leaveSchedulingCohost(membership),
    // This call and the next take the owner's id instead of an event type.
    stopSchedulingSharing: (_window, ownerDorovId) => api.stopSchedulingSharing(ownerDorovId),
    reshareSchedulingAvailability: (_window, ownerDorovId) => api.reshareSchedulingAvailability(ownerDorovId),
  })

/**
 * The groups share no operation name, which the merge depends on: with a name in both, the host
 * handler would silently replace the link handler.
 */
export const bookingHandlers = (services: Booking) => ({
  ...linkHandlers(services),
  ...hostHandlers(services),
})
