import { createCalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { MeetingNotesApiService } from '#main/calendar/api/meeting-notes.ts'
import { CalendarConnectionCacheStore } from '#main/calendar/cache/connection-cache.ts'
import type { Core } from './core.ts'

/** The user's calendars, and what was written down in meetings. */
export const createCalendar = ({ auth, environment }: Core) => ({
  services: {
    calendarApi: createCalendarApiService({ auth, environment }),
    meetingNotesApi: new MeetingNotesApiService({ auth, environment }),
    connectionCache: new CalendarConnectionCacheStore(environment.userDataPath),
  },
})
