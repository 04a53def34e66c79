/*
 * Builds a calendar service on the client from openCalendarApi and on a store in a database
 * thread. What the service sends to the windows ends up in `changes`, where a test can read it.
 */
import { CalendarService } from '#main/calendar/calendar-service.ts'
import { type CalendarStorageProxy, createCalendarStorageProxy } from '#main/mail/database/store-proxies.ts'
import type { CalendarEventsChange } from '#shared/bridge/calendar.ts'
import { startDatabaseThread } from './database-thread.ts'
import { openCalendarApi } from './open-calendar-api.ts'

/** Opens the calendar service with a real backend and a real database thread, for the user "ada". */
export const openCalendarService = async () => {
  const opened = await openCalendarApi()
  const database = startDatabaseThread()
  await database.store.open('ada')
  const changes: CalendarEventsChange[] = []
  const state: { cache: CalendarStorageProxy | null } = { cache: createCalendarStorageProxy(database.client) }
  const service = new CalendarService({
    api: opened.api,
    // Reads `state` at each call, so a test can take the cache away or replace it after the
    // service exists.
    getCache: () => state.cache,
    waitForMailbox: async () => {},
    sendToAllWindows(_namespace, name, payload) {
      // Messages with other names are dropped.
      if (name === 'onEventsChanged') changes.push(payload as CalendarEventsChange)
    },
  })
  return { ...opened, database, state, service, changes }
}
