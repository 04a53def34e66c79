/*
 * Passes a window's requests about sharing calendars, colleagues' events and the free times of
 * attendees to the calendar API. The handlers add no checks or changes of their own; they drop the
 * window argument, and `answerCalendar` wraps them as it does the other calendar handlers.
 */
import type { CalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { answerCalendar } from './answer-calendar.ts'

export const peopleHandlers = ({ calendarApi }: Readonly<{ calendarApi: CalendarApiService }>) =>
  answerCalendar({
    listSharingPermissions: (_window, account) => calendarApi.listSharingPermissions(account),
    shareCalendar: (_window, share) => calendarApi.shareCalendar(share),
    updateSharingPermission: (_window, change) => calendarApi.updateSharingPermission(change),
    revokeSharingPermission: (_window, permission) => calendarApi.revokeSharingPermission(permission),
    colleagueEvents: (_window, request) => calendarApi.getColleagueEvents(request),
    attendeeFreeBusy: (_window, request) => calendarApi.getAttendeeFreeBusy(request),
  })
