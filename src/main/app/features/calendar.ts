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

/** The user's calendars, and what was written down in meetings. */
export const createCalendar = (
  { appWindows, auth, environment, launch, sendToAllWindows }: Core,
  { emailApi, mailService }: Pick<MailServices, 'emailApi' | 'mailService'>,
) => {
  // The file of the user before stays open for a while after somebody else has signed in.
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
      // The accounts that this device has kept do not say who provides them.
      if (mailService.context.lastAccountsRefreshAt === 0) throw new Error('accounts_unavailable')
      return emailApi.listImapSmtpPresets()
    },
    sources: () => calendarApi.listCalendarSources(),
    read: (...request) => calendarApi.readImapCalendar(...request),
    // With a new status the windows also list the calendars anew. A failure is in the log.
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
  // A mailbox brings its calendars and takes them along, and may only now have got the permission for them.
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
