// Opens a window's calendar store in Node, with the real calendar service, its cache and the local backend.

import { nextTick } from 'vue'
import { calendarHandlers } from '#main/app/bridge/calendar/calendar-handlers.ts'
import { createCalendarConnection } from '#main/app/bridge/calendar/connection.ts'
import { peopleHandlers } from '#main/app/bridge/calendar/people-handlers.ts'
import { placeHandlers } from '#main/app/bridge/calendar/place-handlers.ts'
import { sourceHandlers } from '#main/app/bridge/calendar/source-handlers.ts'
import { createCalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { CalendarConnectionCacheStore } from '#main/calendar/cache/connection-cache.ts'
import { CalendarService } from '#main/calendar/calendar-service.ts'
import { createPublicServices } from '#main/calendar/public-services.ts'
import { CalendarSyncScheduler } from '#main/calendar/sync/scheduler.ts'
import type { Session } from '#main/session/auth-context.ts'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import type { CalendarEvent, CreateEventParams } from '#shared/types/calendar-event.ts'
import { openQuietMailbox } from '../mailbox/listed-mail.ts'
import { USER } from '../mailbox/open-mailbox.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { waitFor } from '../wait-for.ts'
import { openStores } from './open-stores.ts'

/** Opens the store. The sample accounts have one empty calendar each. Nothing is loaded before `init`. */
export const openCalendar = async () => {
  const world = await openQuietMailbox(1)
  const calendarApi = createCalendarApiService(world)
  const sendToAllWindows = (_namespace: string, name: string, payload: unknown): void =>
    main.calendar.push(name as 'onEventsChanged', payload as never)
  const calendarService = new CalendarService({
    api: calendarApi,
    getCache: () => world.mailbox.calendarStorage,
    waitForMailbox: () => world.service.waitForOpening(),
    sendToAllWindows,
  })
  const calendarSync = new CalendarSyncScheduler({ service: calendarService })
  const auth = { ...world.auth, getSession: (): Session => ({ email: `${USER}@example.com` }) as Session }
  const handlers = calendarHandlers({
    auth,
    calendarApi,
    calendarConnection: createCalendarConnection({
      auth,
      calendarApi,
      connectionCache: new CalendarConnectionCacheStore(temporaryFolder()),
      sendToAllWindows,
    }),
    calendarService,
    emailApi: world.api,
    environment: { ...world.environment, deepLinkScheme: 'vedovud' },
    shell: { openAddress: async () => undefined },
  })
  const main = openStores({
    ...world,
    calendarHandlers: {
      ...handlers,
      ...peopleHandlers({ calendarApi }),
      ...placeHandlers(createPublicServices(world.backend.variables)),
      ...sourceHandlers({ calendarApi, calendarService, calendarSync }),
    },
  })

  return {
    world,
    main,
    calendar: useCalendar(),
    calendarApi,
    calendarService,
    /** The scheduler, which fetches nothing in the background until the test starts it. */
    calendarSync,
    /**
     * Creates an event on the server, without the window. It is in the Gmail account unless `platform` names another
     * one.
     */
    async create(event: Partial<CreateEventParams>): Promise<CalendarEvent> {
      const created = await calendarApi.createEvent({ platform: 'google', timezone: 'UTC', ...event })
      if (!created.event) throw new Error('The backend has not answered the event')
      return created.event
    },
  }
}

/** Does the same with events in the week of 7 March 2027, which is on screen in UTC. */
export const openWeek = async (...events: readonly Partial<CreateEventParams>[]) => {
  const opened = await openCalendar()
  const { calendar, create } = opened
  for (const event of events) await create(event)
  calendar.referenceTz = 'UTC'
  calendar.rangeFirstDay = '2027-03-07'
  await nextTick()
  await calendar.init()
  // Waits for the calendars, which are read again when the connection is known.
  await waitFor('the calendars', () => calendar.providerCalendarsLastAppliedFetchId === 2)
  return opened
}
