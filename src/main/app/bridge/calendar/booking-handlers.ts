import type { CalendarApiService } from '#main/calendar/api/calendar-api.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerCalendar } from './answer-calendar.ts'

type Booking = Readonly<{ calendarApi: CalendarApiService }>

/** The user's own links, their hours, and what was booked. */
const linkHandlers = ({ calendarApi: api }: Booking) =>
  ({
    schedulingLinkInfo: () => answerCalendar('schedulingLinkInfo', () => api.getSchedulingLinkInfo()),
    listSchedulingEventTypes: () =>
      answerCalendar('listSchedulingEventTypes', () => api.listSchedulingEventTypes()),
    getSchedulingEventType: (_window, id) =>
      answerCalendar('getSchedulingEventType', () => api.getSchedulingEventType(id)),
    createSchedulingEventType: (_window, eventType) =>
      answerCalendar('createSchedulingEventType', () => api.createSchedulingEventType(eventType)),
    updateSchedulingEventType: (_window, id, changes) =>
      answerCalendar('updateSchedulingEventType', () => api.updateSchedulingEventType(id, changes)),
    deleteSchedulingEventType: (_window, id) =>
      answerCalendar('deleteSchedulingEventType', () => api.deleteSchedulingEventType(id)),
    listSchedulingVideoProviders: (_window, calendarId) =>
      answerCalendar('listSchedulingVideoProviders', () => api.listSchedulingVideoProviders(calendarId)),

    listSchedulingSchedules: () =>
      answerCalendar('listSchedulingSchedules', () => api.listSchedulingSchedules()),
    createSchedulingSchedule: (_window, schedule) =>
      answerCalendar('createSchedulingSchedule', () => api.createSchedulingSchedule(schedule)),
    updateSchedulingSchedule: (_window, id, changes) =>
      answerCalendar('updateSchedulingSchedule', () => api.updateSchedulingSchedule(id, changes)),
    deleteSchedulingSchedule: (_window, id) =>
      answerCalendar('deleteSchedulingSchedule', () => api.deleteSchedulingSchedule(id)),

    listSchedulingBookings: (_window, query) =>
      answerCalendar('listSchedulingBookings', () => api.listSchedulingBookings(query)),
    cancelSchedulingBooking: (_window, id, reason) =>
      answerCalendar('cancelSchedulingBooking', () => api.cancelSchedulingBooking(id, reason)),
  }) satisfies Partial<HandlersOf<'calendar'>>

/** Who else takes part, in the user's links and in those of others. */
const hostHandlers = ({ calendarApi: api }: Booking) =>
  ({
    inviteSchedulingHost: (_window, eventTypeId, invitation) =>
      answerCalendar('inviteSchedulingHost', () => api.inviteSchedulingHost(eventTypeId, invitation)),
    updateSchedulingHostRole: (_window, eventTypeId, host, change) =>
      answerCalendar('updateSchedulingHostRole', () =>
        api.updateSchedulingHostRole(eventTypeId, host, change),
      ),
    removeSchedulingHost: (_window, eventTypeId, host) =>
      answerCalendar('removeSchedulingHost', () => api.removeSchedulingHost(eventTypeId, host)),
    listSchedulingHostInvites: () =>
      answerCalendar('listSchedulingHostInvites', () => api.listSchedulingHostInvites()),
    respondSchedulingHostInvite: (_window, inviteId, response) =>
      answerCalendar('respondSchedulingHostInvite', () =>
        api.respondSchedulingHostInvite(inviteId, response),
      ),

    lookupSchedulingCohost: (_window, address) =>
      answerCalendar('lookupSchedulingCohost', () => api.lookupSchedulingCohost(address)),
    addSchedulingCohost: (_window, eventTypeId, invitation) =>
      answerCalendar('addSchedulingCohost', () => api.addSchedulingCohost(eventTypeId, invitation)),
    setSchedulingCohostCheck: (_window, eventTypeId, hostKey, check) =>
      answerCalendar('setSchedulingCohostCheck', () =>
        api.setSchedulingCohostCheck(eventTypeId, hostKey, check),
      ),
    resendSchedulingCohostInvite: (_window, eventTypeId, hostKey) =>
      answerCalendar('resendSchedulingCohostInvite', () =>
        api.resendSchedulingCohostInvite(eventTypeId, hostKey),
      ),
    getSchedulingCohostInviteLink: (_window, eventTypeId, hostKey) =>
      answerCalendar('getSchedulingCohostInviteLink', () =>
        api.getSchedulingCohostInviteLink(eventTypeId, hostKey),
      ),

    listSchedulingCohosting: () =>
      answerCalendar('listSchedulingCohosting', () => api.listSchedulingCohosting()),
    setSchedulingCohostSchedule: (_window, schedule) =>
      answerCalendar('setSchedulingCohostSchedule', () => api.setSchedulingCohostSchedule(schedule)),
    leaveSchedulingCohost: (_window, membership) =>
      answerCalendar('leaveSchedulingCohost', () => api.leaveSchedulingCohost(membership)),
    stopSchedulingSharing: (_window, ownerDorovId) =>
      answerCalendar('stopSchedulingSharing', () => api.stopSchedulingSharing(ownerDorovId)),
    reshareSchedulingAvailability: (_window, ownerDorovId) =>
      answerCalendar('reshareSchedulingAvailability', () => api.reshareSchedulingAvailability(ownerDorovId)),
  }) satisfies Partial<HandlersOf<'calendar'>>

export const bookingHandlers = (services: Booking) => ({
  ...linkHandlers(services),
  ...hostHandlers(services),
})
