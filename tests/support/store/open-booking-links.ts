// Runs a page's code for booking links in Node, with the real handlers, client and local backend.

import { createPinia, disposePinia, setActivePinia } from 'pinia'
import { vi } from 'vitest'
import { effectScope } from 'vue'
import { createPageApi } from '#bridge/page-api.ts'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { slotsOn } from '#local-backend/calendar/scheduling/slots.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { bookingHandlers } from '#main/app/bridge/calendar/booking-handlers.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { NetworkState } from '#shared/types/op-queue.ts'
import type { SchedulingEventTypeInput } from '#shared/types/scheduling.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { afterUse } from '../after-use.ts'
import { createSharedPageHost } from '../memory-host.ts'
import { createMemoryStorage } from '../memory-storage.ts'
import { openCalendarApi } from '../open-calendar-api.ts'

/** Opens the booking links. `getInfo` returns the signed-in user. */
export const openBookingLinks = async (getInfo: () => Promise<UserCenterInfo | null> = async () => null) => {
  const { api, backend, answerNext } = await openCalendarApi()
  // Opened on the store of the same backend that the client talks to.
  const { scheduling } = await openCalendar(backend.store)
  const usageEvents: unknown[][] = []
  // Maps each channel to its handler. The booking handlers take one argument ahead of those from
  // the page, and undefined fills that place.
  const handlers = new Map<string, (...args: never[]) => unknown>([
    [channelOf('userCenter', 'getInfo'), getInfo],
    [channelOf('tracking', 'event'), (...event: unknown[]) => void usageEvents.push(event)],
    ...Object.entries(bookingHandlers({ calendarApi: api })).map(
      ([name, handler]) =>
        [
          channelOf('calendar', name),
          (...args: unknown[]) => Reflect.apply(handler, undefined, [undefined, ...args]),
        ] as const,
    ),
  ])
  const { host, push } = createSharedPageHost(async (channel, args) => {
    const handler = handlers.get(channel)
    // A call to any other channel fails by name, so a test notices when the page needs a further
    // handler.
    if (!handler) throw new Error(`No handler for ${channel}`)
    return handler(...(args as never[]))
  })
  const pinia = createPinia()
  // Stores that are used without a component find this Pinia, so it must be active before a test
  // sets up its page code.
  setActivePinia(pinia)
  vi.stubGlobal(BRIDGE_GLOBAL, createPageApi(host))
  vi.stubGlobal('localStorage', createMemoryStorage())
  afterUse(() => {
    disposePinia(pinia)
    vi.unstubAllGlobals()
  })

  return {
    api,
    backend,
    answerNext,
    /** The server's state, through which a test can act for other people. */
    scheduling,
    /** The name and properties of each usage event so far. */
    usageEvents,

    // The name is only a default, which `fields` can replace.
    createLink: (fields: SchedulingEventTypeInput = {}) =>
      api.createSchedulingEventType({ name: 'Call', ...fields }),

    /** Books the first free time, as a guest. */
    bookNextSlot(linkId: string, email: string): void {
      // An unknown link leads to no slot below, and then nothing is booked and no error is thrown.
      const link = scheduling.context.links.get(linkId)
      const today = Temporal.Now.plainDateISO()
      // The seven days from tomorrow on: if today is 3 March, these are 4 to 10 March. Today is
      // left out, so the result does not depend on how much of the day remains.
      const days = Array.from({ length: 7 }, (_, ahead) => today.add({ days: ahead + 1 }))
      // Takes the first slot of the earliest day that has one. Days without slots add nothing to
      // the list.
      const slot = link && days.flatMap(day => slotsOn(scheduling.context, link, day))[0]
      if (slot) scheduling.book(linkId, slot.startMs, { name: '', email })
    },

    /** Adds somebody to the user's organization, and returns the address. */
    addColleague(name: string): string {
      const mailbox = backend.store.of(mailboxes).of('outlook')
      // Uses the domain of the mailbox's owner, which puts both in one organization: the name
      // Grace becomes `grace` at that domain.
      const address = `${name.toLowerCase()}@${mailbox.owner.address.split('@')[1]}`
      // The backend learns of the person through this message to the Outlook mailbox.
      mailbox.deliver({ from: { name, address } })
      return address
    },

    /** Runs the set-up of a component until the test ends. */
    setUp<Model>(create: () => Model): Model {
      const scope = effectScope()
      // Registered before the set-up runs, so that effects are stopped even if `create` throws
      // halfway.
      afterUse(() => scope.stop())
      return scope.run(create) as Model
    },

    // Carries no data: it only tells the page that the user's information has arrived.
    tellUserInfo: () => push(channelOf('userCenter', 'onInfoArrived'), undefined),

    tellEventsChanged: () => push(channelOf('calendar', 'onEventsChanged'), undefined),

    tellAccountsChanged: () => push(channelOf('mail', 'onAccountsChanged'), undefined),

    // The page gets the state wrapped in an object, not as the bare value.
    tellNetworkState: (state: NetworkState) => push(channelOf('mail', 'onOpsNetworkStateChanged'), { state }),

    // Tells the page of a sign-out without changing anything in the backend.
    signOut: () => push(channelOf('auth', 'onLoggedOut'), { reason: 'user_initiated' }),
  }
}
