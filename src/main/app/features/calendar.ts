import { createCalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { MeetingNotesApiService } from '#main/calendar/api/meeting-notes.ts'
import { CalendarConnectionCacheStore } from '#main/calendar/cache/connection-cache.ts'
import { CalendarService } from '#main/calendar/calendar-service.ts'
import { createPublicServices } from '#main/calendar/public-services.ts'
import { CalendarSyncScheduler } from '#main/calendar/sync/scheduler.ts'
import type { CalendarStorageProxy } from '#main/mail/database/store-proxies.ts'
import { userIdOf } from '#main/session/auth-context.ts'
import type { MailServices } from '../bridge/mail/mail-calls.ts'
import type { Core } from './core.ts'

/** The user's calendars, and what was written down in meetings. */
export const createCalendar = (
  { auth, environment, launch, sendToAllWindows }: Core,
  { mailService }: Pick<MailServices, 'mailService'>,
) => {
  // The file of the user before stays open for a while after somebody else has signed in.
  const getCache = (): CalendarStorageProxy | null => {
    const session = auth.getSession()
    const { calendarStorage, userId } = mailService.context
    return session && userId === userIdOf(session) ? calendarStorage : null
  }
  const calendarApi = createCalendarApiService({ auth, environment })
  const calendarService = new CalendarService({
    api: calendarApi,
    getCache,
    waitForMailbox: () => mailService.waitForOpening(),
    sendToAllWindows,
  })
  const scheduler = new CalendarSyncScheduler({ service: calendarService })
  return {
    services: {
      calendarApi,
      calendarService,
      meetingNotesApi: new MeetingNotesApiService({ auth, environment }),
      connectionCache: new CalendarConnectionCacheStore(environment.userDataPath),
      ...createPublicServices(launch.variables),
    },
    /** A mailbox was added, or an attempt to add one has ended. */
    calendarsMayHaveChanged(): void {
      calendarService.invalidateRosterSnapshot()
      scheduler.notifyConnectionChanged()
    },
    mailboxOpened: [{ name: 'calendar prefetch', run: () => scheduler.start() }],
    signOut: [
      {
        name: 'calendar',
        run() {
          scheduler.stop()
          calendarService.resetSessionState()
        },
      },
    ],
  }
}
