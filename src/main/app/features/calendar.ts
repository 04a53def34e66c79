import { createCalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { ImapCalendarReader } from '#main/calendar/api/mailbox-calendars.ts'
import { MeetingNotesApiService } from '#main/calendar/api/meeting-notes.ts'
import { CalendarConnectionCacheStore } from '#main/calendar/cache/connection-cache.ts'
import { CalendarService } from '#main/calendar/calendar-service.ts'
import { createPublicServices } from '#main/calendar/public-services.ts'
import { CalendarSyncScheduler } from '#main/calendar/sync/scheduler.ts'
import type { CalendarStorageProxy } from '#main/mail/database/store-proxies.ts'
import { userIdOf } from '#main/session/auth-context.ts'
import { createCalendarConnection } from '../bridge/calendar/connection.ts'
import type { MailServices } from '../bridge/mail/mail-calls.ts'
import type { Core } from './core.ts'

/** Creates the services for the user's calendars and the notes of meetings. */
export const createCalendar = (
  { appWindows, auth, environment, launch, sendToAllWindows }: Core,
  { emailApi, mailService }: Pick<MailServices, 'emailApi' | 'mailService'>,
) => {
  // After a change of the user, the previous user's database stays open for a while.
  const isMailboxOfUser = (): boolean => {
    const session = auth.getSession()
    return session !== null && mailService.currentUserId === userIdOf(session)
  }
  const getCache = (): CalendarStorageProxy | null =>
    isMailboxOfUser() ? mailService.context.calendarStorage : null

  const imapCalendars: ImapCalendarReader = new ImapCalendarReader({
    accounts: () => (isMailboxOfUser() ? mailService.listKnownAccounts() : []),
    async waitForAccounts() {
      // A window asks as soon as somebody has signed in.
      await mailService.waitForOpening()
      if (isMailboxOfUser() && mailService.context.lastAccountsRefreshAt === 0)
        await mailService.refreshAccountsFromServer({ reason: 'calendars' })
    },
    async presets() {
      // The accounts that are stored on this device do not contain their providers.
      if (mailService.context.lastAccountsRefreshAt === 0) throw new Error('accounts_unavailable')
      return emailApi.listImapSmtpPresets()
    },
    sources: () => calendarApi.listCalendarSources(),
    read: (...request) => calendarApi.readImapCalendar(...request),
    // A new status also makes the windows list the calendars again. A failure is logged there.
    onRecovered: () => void calendarConnection.readFresh().catch(() => {}),
  })
  const calendarApi = createCalendarApiService({ auth, environment, imapCalendars })
  const calendarConnection = createCalendarConnection({
    auth,
    calendarApi,
    connectionCache: new CalendarConnectionCacheStore(environment.userDataPath),
    sendToAllWindows,
  })
  const calendarService = new CalendarService({
    api: calendarApi,
    getCache,
    waitForMailbox: () => mailService.waitForOpening(),
    sendToAllWindows,
    resetImapCalendars: () => imapCalendars.reset(),
  })
  const calendarSync = new CalendarSyncScheduler({ service: calendarService })
  // An account that was added or removed changes the list of calendars, and an existing one may just have got the
  // permission for them.
  appWindows.events.on('accountsChanged', () => {
    calendarService.invalidateRosterSnapshot()
    calendarSync.notifyConnectionChanged()
  })
  return {
    services: {
      calendarApi,
      calendarService,
      calendarSync,
      meetingNotesApi: new MeetingNotesApiService({ auth, environment }),
      calendarConnection,
      ...createPublicServices(launch.variables),
    },
    mailboxOpened: [{ name: 'calendar prefetch', run: () => calendarSync.start() }],
    signOut: [
      {
        name: 'calendar',
        run() {
          calendarSync.stop()
          calendarService.resetSessionState()
        },
      },
    ],
    quit: [{ name: 'calendar prefetch', run: () => calendarSync.stop() }],
  }
}
