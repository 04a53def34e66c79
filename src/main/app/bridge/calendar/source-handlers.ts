/*
 * Manages the calendar sources that a user subscribes to: listing, finding, connecting, changing,
 * refreshing and deleting them. The API makes each change first, and only after its success is the
 * local state brought into line, so a failed call leaves that state alone. Depending on the
 * change, this means dropping the roster snapshot, forgetting calendars or telling the sync
 * scheduler.
 */
import type { CalendarApiService } from '#main/calendar/api/calendar-api.ts'
import type { CalendarService } from '#main/calendar/calendar-service.ts'
import type { CalendarSyncScheduler } from '#main/calendar/sync/scheduler.ts'
import type { CalendarSubscription } from '#shared/types/calendar-accounts.ts'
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
  /**
   * Called when a subscription was added or changed. The calendar of an account can also be subscribed to, and is then
   * shown only once.
   */
  const showSubscribed = async (subscription: CalendarSubscription): Promise<CalendarSubscription> => {
    // Old state is dropped before the scheduler is told, so that work started by the notice does
    // not meet the earlier roster or the mailbox's copy of the calendar.
    calendarService.invalidateRosterSnapshot()
    await calendarService.forgetMailboxCalendar(subscription.username)
    calendarSync.notifyConnectionChanged()
    return subscription
  }

  return answerCalendar({
    listSources: () => calendarService.listSources(),
    listSourceProviders: () => calendarApi.listCalendarSourceProviders(),
    discoverSource: (_window, address) => calendarApi.discoverCalendarSource(address),
    connectSource: async (_window, source) => showSubscribed(await calendarApi.connectCalendarSource(source)),
    async updateSource(_window, sourceId, changes) {
      // Only switching the calendar on tells the scheduler. A change with `calendarEnabled:
      // false`, or without that field, just returns the updated subscription.
      const subscription = await calendarApi.updateCalendarSource(sourceId, changes)
      // Earlier answers did not contain the events of a hidden calendar.
      if (changes.calendarEnabled) calendarSync.notifyConnectionChanged()
      return subscription
    },
    replaceSourceCredentials: async (_window, sourceId, credentials) =>
      showSubscribed(await calendarApi.replaceCalendarSourceCredentials(sourceId, credentials)),
    refreshSource: (_window, sourceId) => calendarApi.refreshCalendarSource(sourceId),
    async deleteSource(_window, sourceId) {
      // Read before the deletion, because the ids of the source's calendars are needed afterwards
      // and the deleted source can no longer be expected in the list.
      const sources = await calendarApi.listCalendarSources()
      await calendarApi.deleteCalendarSource(sourceId)
      calendarService.invalidateRosterSnapshot()
      const deleted = sources.find(source => source.sourceId === sourceId)
      // If the list did not contain the source, an empty list of ids is passed.
      await calendarService.forgetCalendars(deleted?.calendars.map(({ calendarId }) => calendarId) ?? [])
    },
  })
}
