import type { CalendarApiService } from '#main/calendar/api/calendar-api.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerCalendar } from './answer-calendar.ts'

export const peopleHandlers = ({ calendarApi }: Readonly<{ calendarApi: CalendarApiService }>) =>
  ({
    listSharingPermissions: (_window, account) =>
      answerCalendar('listSharingPermissions', () => calendarApi.listSharingPermissions(account)),
    shareCalendar: (_window, share) =>
      answerCalendar('shareCalendar', () => calendarApi.shareCalendar(share)),
    updateSharingPermission: (_window, change) =>
      answerCalendar('updateSharingPermission', () => calendarApi.updateSharingPermission(change)),
    revokeSharingPermission: (_window, permission) =>
      answerCalendar('revokeSharingPermission', () => calendarApi.revokeSharingPermission(permission)),
    colleagueEvents: (_window, request) =>
      answerCalendar('colleagueEvents', () => calendarApi.getColleagueEvents(request)),
    attendeeFreeBusy: (_window, request) =>
      answerCalendar('attendeeFreeBusy', () => calendarApi.getAttendeeFreeBusy(request)),
  }) satisfies Partial<HandlersOf<'calendar'>>
