import type { CalendarApiService } from '#main/calendar/api/calendar-api.ts'
import type { CalendarService } from '#main/calendar/calendar-service.ts'
import type { CalendarSyncScheduler } from '#main/calendar/sync/scheduler.ts'
import type { CalendarSubscription } from '#shared/types/calendar-accounts.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerCalendar } from './answer-calendar.ts'

export type SourceServices = Readonly<{
  calendarApi: CalendarApiService
  calendarService: Pick<
    CalendarService,
    'listSources' | 'invalidateRosterSnapshot' | 'forgetCalendars' | 'forgetMailboxCalendar'
  >
  calendarSync: Pick<CalendarSyncScheduler, 'notifyConnectionChanged'>
}>

export const sourceHandlers = ({ calendarApi, calendarService, calendarSync }: SourceServices) => {
  /** The calendar of a mailbox can also be subscribed to, and then shows only once. */
  const subscribe = (operation: string, change: () => Promise<CalendarSubscription>) =>
    answerCalendar(operation, async () => {
      const subscription = await change()
      calendarService.invalidateRosterSnapshot()
      await calendarService.forgetMailboxCalendar(subscription.username)
      calendarSync.notifyConnectionChanged()
      return subscription
    })

  return {
    listSources: () => answerCalendar('listSources', () => calendarService.listSources()),
    listSourceProviders: () =>
      answerCalendar('listSourceProviders', () => calendarApi.listCalendarSourceProviders()),
    discoverSource: (_window, address) =>
      answerCalendar('discoverSource', () => calendarApi.discoverCalendarSource(address)),
    connectSource: (_window, source) =>
      subscribe('connectSource', () => calendarApi.connectCalendarSource(source)),
    updateSource: (_window, sourceId, changes) =>
      answerCalendar('updateSource', async () => {
        const subscription = await calendarApi.updateCalendarSource(sourceId, changes)
        // No answer had the events of a calendar that was hidden.
        if (changes.calendarEnabled) calendarSync.notifyConnectionChanged()
        return subscription
      }),
    replaceSourceCredentials: (_window, sourceId, credentials) =>
      subscribe('replaceSourceCredentials', () =>
        calendarApi.replaceCalendarSourceCredentials(sourceId, credentials),
      ),
    refreshSource: (_window, sourceId) =>
      answerCalendar('refreshSource', () => calendarApi.refreshCalendarSource(sourceId)),
    deleteSource: (_window, sourceId) =>
      answerCalendar('deleteSource', async () => {
        const sources = await calendarApi.listCalendarSources()
        await calendarApi.deleteCalendarSource(sourceId)
        calendarService.invalidateRosterSnapshot()
        const deleted = sources.find(source => source.sourceId === sourceId)
        await calendarService.forgetCalendars(deleted?.calendars.map(({ calendarId }) => calendarId) ?? [])
      }),
  } satisfies Partial<HandlersOf<'calendar'>>
}
