/*
 * Checks that a running calendar store takes over choices that another window has written to the
 * device. The bridge answers with canned events, and a hand-made storage event plays the part of
 * the other window.
 */
import { expect, test } from 'vitest'
import { calendarPrefKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { STORED_NAMES, storeValue } from '../stored-values.ts'
import { useCalendar } from './use-calendar.ts'

test("an event created in a message's window shows its hidden calendar in all windows", async () => {
  const server: { events: readonly CalendarEvent[] } = { events: [] }
  openPageBridge({
    calendar: {
      listEventsCached: () => ({ success: true, data: { events: [] } }),
      listEvents: () => ({ success: true, data: { events: server.events } }),
    },
  })
  restartStores()
  const [accountId, calendarId] = ['ada', 'team']
  const storeChoices = (isShown: boolean): void => {
    storeValue(STORED_NAMES.disabledAccounts, isShown ? [] : [accountId])
    storeValue(STORED_NAMES.visibility, { [calendarPrefKey(accountId, calendarId)]: isShown })
  }
  // The roster reads its choices while the store is being created, so the hidden state has to be
  // stored first.
  storeChoices(false)
  const calendar = useCalendar()
  await calendar.init()
  expect(calendar.disabledAccountIds).toEqual(new Set([accountId]))

  server.events = [exampleEvent({ title: 'Tea', accountId, calendarId })]
  storeChoices(true)
  // Browsers send this event only to other windows, so the test dispatches it. It names the
  // visibility alone, yet the handler reads the disabled accounts again too.
  dispatchEvent(new StorageEvent('storage', { key: 'vedovud.calendar.visibility' }))
  await expect.poll(() => calendar.visibleEvents).toMatchObject([{ title: 'Tea' }])
  expect(calendar.disabledAccountIds).toEqual(new Set())
})
