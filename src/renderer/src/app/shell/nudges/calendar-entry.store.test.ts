/*
 * Drives the calendar entry points from both of their sources: intents on the bus and actions
 * pushed by the main process. The port and `activate` write into one list, `steps`, so the order
 * between them is checked as well. Reads of a start time stay open until the test settles them,
 * which lets a later request overtake an earlier one. `taken` empties the list, so each check sees
 * just what happened since the last.
 */
import { expect, test } from 'vitest'
import { createApp, effectScope } from 'vue'
import { CALENDAR_ENTRY_PORT_KEY, type CalendarEntryPort } from '#renderer/core/ports/calendar-entry-port.ts'
import { createShellIntentBus, SHELL_INTENT_BUS_KEY } from '#renderer/core/ports/shell-intents.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useCalendarEntrypoints } from './calendar-entry.ts'

test('links and screens open an event or the booking settings, and the last one asked for wins', async () => {
  const main = openStores(await openQuietMailbox(0))
  const steps: unknown[] = []
  // Keyed by event, so a second read of 'slow' replaces the first, already settled one.
  const reads = new Map<string, PromiseWithResolvers<string>>()
  const port: CalendarEntryPort = {
    requestEventFocus: ({ eventId, ...focus }) => void steps.push([eventId, focus]),
    requestBookingSettings: (...asked) => void steps.push(asked),
    readStartTime(eventId) {
      const read = Promise.withResolvers<string>()
      reads.set(eventId, read)
      return read.promise
    },
  }
  const intents = createShellIntentBus()
  const openEvent = { kind: 'calendar.openEvent', target: 'calendar' } as const
  // Posted before anyone listens: the bus has to keep the intent until the calendar registers.
  intents.post({
    ...openEvent,
    payload: {
      eventId: 'early',
      startTimeIso: '2026-05-04T09:00:00Z',
      openDetails: true,
      openSource: 'mail',
    },
  })
  let isActive = false
  const scope = effectScope()
  afterUse(() => scope.stop())
  // The app context makes `inject` work without a mounted component, and the scope gives the
  // composable something to be disposed with.
  createApp({})
    .provide(CALENDAR_ENTRY_PORT_KEY, port)
    .provide(SHELL_INTENT_BUS_KEY, intents)
    .runWithContext(() =>
      scope.run(() =>
        useCalendarEntrypoints({
          isActive: () => isActive,
          activate(source) {
            isActive = true
            steps.push(source)
          },
        }),
      ),
    )
  const taken = async () => {
    // `setImmediate` fires after the pending promise callbacks, so a settled read has had its
    // effect by then.
    await new Promise(resolve => setImmediate(resolve))
    return steps.splice(0)
  }
  expect(await taken()).toEqual([
    ['early', { startTimeIso: '2026-05-04T09:00:00Z', openDetails: true }],
    'mail',
  ])
  intents.post({ ...openEvent, payload: { eventId: 'second' } })
  // The calendar is active by now, so an intent no longer activates it.
  expect(await taken()).toEqual([['second', { startTimeIso: '' }]])

  const click = (eventId: string, more: { calendarProvider?: string; occurredAt?: string } = {}) =>
    main.pushInboxAction({ kind: 'openCalendarEvent', eventId, ...more })
  click('ics', { calendarProvider: 'ics' })
  // An 'ics' event cannot be read by its id. It opens at once with an empty start time and `reads`
  // stays empty.
  expect([await taken(), reads.size]).toEqual([['deep_link', ['ics', { startTimeIso: '' }]], 0])

  click('slow', { calendarProvider: 'google' })
  click('known', { calendarProvider: 'google', occurredAt: '2026-05-05T09:00:00Z' })
  reads.get('slow')?.resolve('2026-05-06T09:00:00Z')
  // 'known' brings its own time and needs no read. The answer for 'slow' comes after that request
  // and is dropped.
  expect(await taken()).toEqual([
    'deep_link',
    'deep_link',
    ['known', { startTimeIso: '2026-05-05T09:00:00Z' }],
  ])

  click('slow', { calendarProvider: 'google' })
  intents.post({ ...openEvent, payload: { eventId: 'chosen' } })
  reads.get('slow')?.resolve('2026-05-06T09:00:00Z')
  // An intent outdates a pending link in the same way.
  expect(await taken()).toEqual(['deep_link', ['chosen', { startTimeIso: '' }]])

  click('lost', { calendarProvider: 'caldav' })
  reads.get('lost')?.reject(new Error('offline'))
  // A failed read still opens the event, only without a start time.
  expect(await taken()).toEqual(['deep_link', ['lost', { startTimeIso: '' }]])

  main.pushInboxAction({ kind: 'openBookingSettings', tab: 'cohost', eventTypeId: '7' })
  main.pushInboxAction({ kind: 'openInbox' })
  expect(await taken()).toEqual(['deep_link', ['cohost', '7']])

  click('late', { calendarProvider: 'outlook' })
  scope.stop()
  reads.get('late')?.resolve('')
  intents.post({ ...openEvent, payload: { eventId: 'nobody' } })
  // The activation came before the scope was stopped. The late answer and the new intent no longer
  // reach the calendar.
  expect(await taken()).toEqual(['deep_link'])
})
