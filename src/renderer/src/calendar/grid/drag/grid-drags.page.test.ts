/*
 * Drags events and selects free time in the rendered calendar pane, with a mouse that presses,
 * moves and releases at measured positions. A test first calls `openWeek`, which installs the
 * server's answers, shows the pane and waits until the events are loaded and the grid is at rest.
 * It then acts through `pull`, `drag` or `click` and reads the outcome from the page, the recorded
 * writes or the telemetry. Results are mostly polled, because drawing and answers come later than
 * the mouse action. Positions are measured anew for each action, since folding, zooming and
 * resizing change the height of an hour.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { setLocale } from '#renderer/core/i18n/i18n.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { CalendarEvent, UpdateEventParams } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import CalendarPane from '../calendar-pane.vue'
import { rangeHours } from '../geometry.ts'
import { personColumns } from '../person-columns.ts'

const { toasts } = useAppToast()

/** An event on a Wednesday. */
const TEA = exampleEvent({
  id: 'tea',
  title: 'Tea',
  startTime: '2024-05-08T09:00:00.000Z',
  endTime: '2024-05-08T10:00:00.000Z',
  accountEmail: 'ada@example.com',
})

const BEN = {
  email: 'ben@example.com',
  visible: true,
  viewType: 'full',
  events: [],
  isLoading: false,
  errorCode: null,
  color: '#d50000',
  preview: false,
  name: 'Ben',
} as const

// Only Date is faked, so timers, animation frames and polls keep running. At 10:40 the next full
// hour is 11:00, which the card for a new event shows further down. Vitest calls the returned
// function after each test.
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2024-05-08T10:40:00Z') })
  localStorage.clear()
  await page.viewport(1100, 700)
  return () => vi.useRealTimers()
})

type Written = IpcResult<{ eventId: string; htmlLink: string }>

/**
 * Returns only when the store has as many events as were passed and the first column has stopped
 * moving. Positions measured earlier could be out of date when the mouse presses.
 */
const openWeek = async (...events: readonly CalendarEvent[]) => {
  const usage = recordCalls<[name: string, properties: object]>()
  const writes: UpdateEventParams[] = []
  // Both fields are read at the time of each request, so a test can replace `answer` between two
  // drags.
  const server = {
    events,
    answer: (): Written | Promise<Written> => ({ success: true, data: { eventId: '', htmlLink: '' } }),
  }
  openPageBridge({
    tracking: { event: usage.answer },
    config: { setLocale: () => true },
    calendar: {
      // The cache is empty, so the events shown come from `listEvents`.
      listEventsCached: () => ({ success: true, data: { events: [] } }),
      listEvents: () => ({ success: true, data: { events: server.events } }),
      getEvent: () => ({ success: true, data: null }),
      updateEvent(change) {
        // Recorded before it is answered, so a test can see a change whose answer is still
        // pending.
        writes.push(change)
        return server.answer()
      },
    },
  })
  // Reactive, so that tests can change the properties of the pane after it is shown, such as
  // `active` or `people`.
  const shown = shallowReactive({ active: true })
  showComponent(() => h('div', { style: 'display: flex; height: 700px' }, h(CalendarPane, shown)))
  const calendar = useCalendar()
  // With the grid in UTC, the hours on screen equal those in the events and in the writes.
  calendar.setReferenceTz('UTC')
  calendar.pinnedTimezones = ['UTC']
  await expect.poll(() => calendar.events.length).toBe(events.length)
  await boxAtRest(() => columns()[0])
  return {
    calendar,
    shown,
    server,
    usage: (name: string) =>
      usage.calls.filter(([sent]) => sent === name).map(([, properties]) => properties),
    /** The changes sent to the server, such as "08T09:00 to 08T10:00". */
    writes: () =>
      writes.map(({ startTime, endTime }) => `${startTime?.slice(8, 16)} to ${endTime?.slice(8, 16)}`),
    scopes: () => writes.map(({ editScope }) => editScope),
  }
}

/**
 * Looked up at each call, so it is the element that shows the event now, or null once there is
 * none.
 */
const chip = () => document.querySelector<HTMLElement>('[data-event-id="tea"]')
/**
 * A missing element yields an empty box at 0, so a poll can go on until the element appears.
 */
const boxOf = (element: Element | null | undefined) => element?.getBoundingClientRect() ?? new DOMRect()
/**
 * In document order, which puts Sunday first and the columns of a colleague after the user's own
 * seven.
 */
const columns = () => [...document.querySelectorAll('.day-column')]
const hourHeight = () => boxOf(columns()[0]).height / rangeHours(useCalendar().gridHourRange)

/** The column and time of the chip, such as "3 9:00". Columns are counted from 0. */
const place = (): string => {
  // A point 5 px inside the chip decides the column, so a chip that begins right on a border is
  // not counted as its neighbour's. The time is measured from the top of the first column, so
  // scrolling does not matter. If hours are folded, it counts from the first hour shown and not
  // from midnight.
  const box = boxOf(chip())
  const column = columns().findIndex(
    day => boxOf(day).left <= box.left + 5 && box.left + 5 < boxOf(day).right,
  )
  const minutes = Math.round(((box.top - boxOf(columns()[0]).top) / hourHeight()) * 60)
  return `${column} ${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`
}

/**
 * `days` counts columns to the right, whichever way the days run, and `hours` counts downwards.
 * Both may be negative or fractions.
 */
type Way = Readonly<{ hours?: number; days?: number; from?: 'middle' | 'top' | 'bottom' }>

/** Drags the chip without releasing it, and returns the pointer's position. */
const pull = async ({ hours = 0, days = 0, from = 'middle' }: Way): Promise<readonly [number, number]> => {
  // The chip may still be moving after an earlier drop, and a press at its old position would miss
  // it.
  const { left, top, bottom } = await boxAtRest(chip)
  // 2 px from an edge is within the 6 px that resize the event, provided that the chip is higher
  // than 18 px.
  const [x, y] = [left + 20, { middle: (top + bottom) / 2, top: top + 2, bottom: bottom - 2 }[from]]
  const end = [x + days * boxOf(columns()[0]).width, y + hours * hourHeight()] as const
  await mouse('press', x, y)
  // The stop halfway gives the pane one movement to start the drag and another to follow.
  await mouse('move', (x + end[0]) / 2, (y + end[1]) / 2)
  await mouse('move', ...end)
  return end
}
const drag = async (way: Way): Promise<void> => mouse('release', ...(await pull(way)))

test('an event stays where it was dropped, and can be dragged again before the server has answered', async () => {
  const { server, writes, usage } = await openWeek(TEA)
  // Stays pending until the test resolves it, so the second drag happens while the first change is
  // unanswered.
  const answer = Promise.withResolvers<Written>()
  server.answer = () => answer.promise
  await expect.poll(place).toBe('3 9:00')

  const end = await pull({ hours: 1.5, days: 1 })
  await expect.poll(() => chip()?.textContent).toContain('10:30 AM – 11:30 AM')
  const seen = new Set<string>()
  // Notes the chip's place in every frame, so that even a short jump back to the old time would be
  // found. A poll could miss it.
  let watching = requestAnimationFrame(function look() {
    seen.add(place())
    watching = requestAnimationFrame(look)
  })
  onTestFinished(() => cancelAnimationFrame(watching))
  // One place has been noted, so the watch is running before the button is released.
  await expect.poll(() => seen.size).toBe(1)
  await mouse('release', ...end)
  await expect.poll(writes).toEqual(['09T10:30 to 09T11:30'])
  // Starts from the place of the first drop: column 4 at 10:30 becomes column 2 at 10:00.
  await drag({ hours: -0.5, days: -2 })
  await expect.poll(place).toBe('2 10:00')
  answer.resolve({ success: true, data: { eventId: 'tea', htmlLink: '' } })
  await expect.poll(writes).toEqual(['09T10:30 to 09T11:30', '07T10:00 to 07T11:00'])
  // Two reports mean that both changes are finished. Only then does the place show that neither
  // answer has moved the chip.
  await expect.poll(() => usage('calendar_event_rescheduled')).toHaveLength(2)
  expect(place()).toBe('2 10:00')
  expect([...seen]).not.toContain('3 9:00')
  // A drop that was also taken for a click would have opened the details.
  expect(document.querySelector('[role="dialog"]')).toBeNull()
})

test('if an event was dragged again, a failure of its earlier move is not reported', async () => {
  const { server, writes, usage } = await openWeek(TEA)
  const answer = Promise.withResolvers<Written>()
  server.answer = () => answer.promise
  await expect.poll(place).toBe('3 9:00')
  await drag({ hours: 1 })
  await expect.poll(writes).toHaveLength(1)
  await drag({ hours: 1 })
  await expect.poll(place).toBe('3 11:00')
  // The second change succeeds only if it is requested after this line. Had it been sent right at
  // the drop, it would share the pending answer and fail as well.
  server.answer = () => ({ success: true, data: { eventId: 'tea', htmlLink: '' } })
  answer.resolve({ success: false, error: { message: 'HTTP 500', status: 500 } })
  await expect.poll(() => usage('calendar_event_rescheduled')).toHaveLength(1)
  // The failure of the first change must neither move the chip back to 9:00 or 10:00 nor show a
  // message.
  expect([place(), toasts.value]).toEqual(['3 11:00', []])
})

test('the focus follows the dragged event, and the hours do not scroll', async () => {
  const [startTime, endTime] = ['2024-05-08T22:00:00.000Z', '2024-05-08T23:00:00.000Z']
  await openWeek(TEA, { ...TEA, id: 'late', title: 'Late', startTime, endTime })
  await expect.poll(place).toBe('3 9:00')
  // Scrolling would shift the columns on the screen, so their top before the drag is compared with
  // the one after it.
  const { top } = boxOf(columns()[0])
  await drag({ days: 1 })
  await expect.poll(place).toBe('4 9:00')
  await expect.poll(() => document.activeElement).toBe(chip())
  expect(boxOf(columns()[0]).top).toBe(top)
})

// Resizing ignores the sideways part, so the day in the second row has no effect. Five days from
// Wednesday would leave the week, so the event stops on Saturday, the 11th.
test.each<[what: string, way: Way, written: string]>([
  ['by its first edge', { from: 'top', hours: -1 }, '08T08:00 to 08T10:00'],
  ['by its last edge', { from: 'bottom', hours: 0.75, days: 1 }, '08T09:00 to 08T10:45'],
  ['beyond the last day', { days: 5 }, '11T09:00 to 11T10:00'],
])('dragging an event %s changes its times', async (_what, way, written) => {
  const { writes } = await openWeek(TEA)
  await expect.poll(place).toBe('3 9:00')
  await drag(way)
  await expect.poll(writes).toEqual([written])
})

test.each(['top', 'middle', 'bottom'] as const)(
  'an event of 15 minutes moves as a whole when dragged at its %s',
  async from => {
    const { writes } = await openWeek({ ...TEA, endTime: '2024-05-08T09:15:00.000Z' })
    // The drag is purely sideways, which resizing would ignore. A write on the 9th therefore
    // proves that the whole event was moved.
    await drag({ from, days: 1 })
    await expect.poll(writes).toEqual(['09T09:00 to 09T09:15'])
  },
)

test('an edge cut off by midnight gets the time at which it is dropped', async () => {
  // The event begins on the Saturday before the week shown, so its visible part starts at midnight
  // on Sunday.
  const [startTime, endTime] = ['2024-05-04T22:00:00.000Z', '2024-05-05T04:00:00.000Z']
  const { writes } = await openWeek({ ...TEA, startTime, endTime })
  document.querySelector('.week-scroll')?.scrollTo(0, 0)
  // The top edge must be on screen to be pressed. A chip not drawn yet has a top of 0 and does not
  // pass either.
  await expect.poll(() => boxOf(chip()).top).toBeGreaterThan(50)
  await drag({ from: 'top', hours: 1 })
  // One hour below midnight is 01:00. Counted from the real start at 22:00, it would be 23:00 on
  // Saturday.
  await expect.poll(writes).toEqual(['05T01:00 to 05T04:00'])
})

test('an edge cut off by folded hours gets the time at which it is dropped', async () => {
  const [startTime, endTime] = ['2024-05-08T08:00:00.000Z', '2024-05-08T20:00:00.000Z']
  const { calendar, writes } = await openWeek({ ...TEA, startTime, endTime })
  calendar.setWorkHours(9, 17)
  calendar.setCollapseOffHours(true, 'settings')
  // The chip starts at the top of the grid, which is now 9:00, although the event begins at 8:00.
  await expect.poll(place).toBe('3 0:00')
  await drag({ from: 'bottom', hours: -1 })
  // The visible edge is at 17:00, so an hour less is 16:00 and not 19:00. The hidden start keeps
  // its time.
  await expect.poll(writes).toEqual(['08T08:00 to 08T16:00'])
})

test("beside a colleague's columns, events and selections stay within the user's own days", async () => {
  const { shown, writes } = await openWeek(TEA)
  Object.assign(shown, { people: personColumns([BEN]) })
  // Seven days of the user and seven of the colleague.
  await expect.poll(() => columns().length).toBe(14)
  await expect.poll(place).toBe('3 9:00')
  // Index 1 is the user's Monday, and 8 = 7 + 1 is the colleague's.
  const [own, bens] = [columns()[1], columns()[8]].map(boxOf)
  const click = async ({ left }: DOMRect) => {
    const y = boxOf(chip()).top + 5
    await mouse('press', left + 5, y)
    await mouse('release', left + 5, y)
  }
  if (!own || !bens) throw new Error('The week shows too few days')
  await click(own)
  await expect.poll(() => document.querySelectorAll('.slot').length).toBe(1)
  const selected = document.querySelector('.slot')
  await click(bens)
  // The same element is still there, so the click in the colleague's column has neither added a
  // selection nor replaced the first one.
  expect([document.querySelectorAll('.slot').length, document.querySelector('.slot')]).toEqual([1, selected])
  expect(columns()[1]?.contains(selected)).toBe(true)

  // Six columns from index 3 would be index 9, in the colleague's part. The event stops at 6, the
  // user's Saturday.
  await drag({ days: 6 })
  await expect.poll(writes).toEqual(['11T09:00 to 11T10:00'])
  await expect.poll(place).toBe('6 9:00')
})

test('in right-to-left languages, the day to the right is the previous one', async () => {
  const { writes } = await openWeek(TEA)
  await setLocale('he-IL')
  // The language outlasts the test, so it is set back for those that follow.
  onTestFinished(async () => void (await setLocale('en-US')))
  // Wednesday is the middle of seven columns, so its index fits both directions.
  await expect.poll(place).toBe('3 9:00')
  await drag({ days: 1 })
  await expect.poll(writes).toEqual(['07T09:00 to 07T10:00'])
})

test('a refused move is undone and reported to the user, while the move of a deleted event is only reported to telemetry', async () => {
  const { calendar, server, writes, usage } = await openWeek(TEA)
  server.answer = () => ({ success: false, error: { message: 'HTTP 500', status: 500 } })
  await expect.poll(place).toBe('3 9:00')
  await drag({ hours: 1 })
  await expect.poll(() => toasts.value.map(({ tone }) => tone)).toEqual(['error'])
  await expect.poll(place).toBe('3 9:00')

  const end = await pull({ hours: 2 })
  // The event disappears while the chip is still held, so the release finds nothing to change.
  calendar.events = []
  await expect.poll(chip).toBeNull()
  await mouse('release', ...end)
  await expect
    .poll(() => usage('calendar_reschedule_rejected'))
    .toMatchObject([{ reason: 'stale_event', mode: 'move', provider: 'google' }])
  // Both counts come from the first, refused move. The second added neither a write nor a message.
  expect([writes().length, toasts.value.length]).toEqual([1, 1])
})

// Each function runs after the week is open, leaves the button pressed and returns the position
// where it is to be released.
test.each<[what: string, start: () => Promise<readonly [number, number]>]>([
  ['moved', () => pull({ hours: 2, days: 1 })],
  [
    'stretched and let go where it was taken',
    async () => {
      const [x, y] = await pull({ from: 'bottom', hours: 1 })
      // Back at the start the drag would change nothing, and such a release counts as a click.
      // After Escape it must not open the details either.
      await mouse('move', x, y - hourHeight())
      return [x, y - hourHeight()]
    },
  ],
  ['stretched', () => pull({ from: 'bottom', hours: 1 })],
  [
    'made of free time',
    async () => {
      await mouse('press', ...at(1, 8))
      await mouse('move', ...at(1, 8.5))
      await mouse('move', ...at(1, 10))
      await expect.poll(slot).toBe('8 AM – 10 AM')
      return at(1, 10)
    },
  ],
])('with Escape, no event is %s, and other open layers stay', async (_what, start) => {
  const { writes } = await openWeek({ ...TEA, attendees: [{ email: 'ben@example.com', optional: false }] })
  await expect.poll(place).toBe('3 9:00')
  const heard: string[] = []
  const hear = ({ type }: Event) => void heard.push(type)
  for (const type of ['keydown', 'click']) {
    document.addEventListener(type, hear)
    onTestFinished(() => document.removeEventListener(type, hear))
  }

  const end = await start()
  await userEvent.keyboard('{Escape}')
  // The chip is back and the selection gone while the button is still pressed.
  await expect.poll(() => [place(), slot()]).toEqual(['3 9:00', undefined])
  await mouse('release', ...end)
  // Gives late effects of the release a frame to appear before their absence is checked.
  await new Promise(requestAnimationFrame)
  expect([place(), slot(), writes(), cardTimes()]).toEqual(['3 9:00', undefined, [], [undefined, undefined]])
  expect(document.querySelector('[role="dialog"]')).toBeNull()

  // The cancelled drag must not block the next one.
  await drag({ hours: 1 })
  await expect.poll(writes).toEqual(['08T10:00 to 08T11:00'])
})

test('an event of a series waits where it was dropped until the user has chosen the scope', async () => {
  const { calendar, shown, writes, scopes } = await openWeek({ ...TEA, source: 'outlook', recurring: true })
  await expect.poll(place).toBe('3 9:00')
  const choices = page.getByRole('menuitem')
  await drag({ hours: 2 })
  await expect
    .poll(() => choices.elements().map(({ textContent }) => textContent?.trim()))
    .toEqual(['Only this event', 'The whole series'])
  // The chip waits at 9:00 plus two hours while the menu is open, and nothing has been sent yet.
  expect(place()).toBe('3 11:00')
  await userEvent.keyboard('{Escape}')
  await expect.poll(place).toBe('3 9:00')

  await drag({ hours: 2 })
  await expect.element(choices.first()).toBeVisible()
  // The user opens the mail.
  shown.active = false
  // Hiding the pane has the same effect as Escape: the menu closes, the chip returns and no change
  // is written.
  await expect.poll(() => choices.elements()).toEqual([])
  shown.active = true
  await expect.poll(place).toBe('3 9:00')
  expect(writes()).toEqual([])

  await drag({ hours: 2 })
  await expect.element(choices.first()).toBeVisible()
  // A refresh can load a newer version in the same way.
  calendar.events = calendar.events.map(event => ({ ...event, etag: 'newer' }))
  await choices.last().click()
  // The choice still applies although the event objects were replaced while the menu was open.
  await expect.poll(writes).toEqual(['08T11:00 to 08T12:00'])
  expect(scopes()).toEqual(['all'])
})

test('an event of a series cannot be dragged if the server allows no change of the series', async () => {
  await openWeek({ ...TEA, source: 'caldav', recurring: true, capabilities: { canEdit: true } })
  await expect.poll(place).toBe('3 9:00')
  // Being allowed to edit is not enough for a series from this source.
  expect(chip()?.matches('.is-draggable')).toBe(false)
})

test('a drag that changes nothing counts as a click, unless the edge of the day has stopped it', async () => {
  const { writes } = await openWeek({
    ...TEA,
    startTime: '2024-05-08T00:00:00Z',
    endTime: '2024-05-08T02:00:00Z',
  })
  document.querySelector('.week-scroll')?.scrollTo(0, 0)
  await expect.poll(() => boxOf(chip()).top).toBeGreaterThan(50)
  const details = page.getByRole('dialog', { name: 'Tea' })
  // Half an hour earlier would be 23:30 on the day before, so the top of the day holds the event
  // at 0:00.
  await drag({ hours: -0.5 })
  // 0.1 hours are 6 minutes, less than half a step of 15, so the times stay the same and the
  // release opens the details.
  await drag({ hours: 0.1 })
  await expect.element(details).toBeVisible()
  expect(writes()).toEqual([])
})

test('the hours keep their height while an event is dragged', async () => {
  const { calendar } = await openWeek(TEA)
  await expect.poll(place).toBe('3 9:00')
  const [before, { hoursVisible }] = [hourHeight(), calendar]
  const area = document.querySelector('.week-scroll')
  const zoom = () => area?.dispatchEvent(new WheelEvent('wheel', { ctrlKey: true, deltaY: 100 }))
  const end = await pull({ hours: 1 })
  // Observed before the height is changed, and settled only once the area is really lower. Without
  // this wait, the check could run before the pane has had to react.
  const resized = new Promise(resolve =>
    new ResizeObserver((_, observer) => {
      if (area && area.clientHeight < 500) {
        observer.disconnect()
        resolve(true)
      }
    }).observe(area ?? document.body),
  )
  document.querySelector('.week')?.parentElement?.style.setProperty('height', '500px')
  await resized
  zoom()
  // Neither the lower area nor the zoom may change the hours now, because the distance of the drag
  // is converted with their height.
  expect([hourHeight(), calendar.hoursVisible]).toEqual([before, hoursVisible])
  await mouse('release', ...end)
  // The new height takes effect after the release.
  await expect.poll(hourHeight).toBeLessThan(before)
  zoom()
  // Zooming works again, and this turn of the wheel shows one hour more.
  expect(calendar.hoursVisible).toBe(hoursVisible + 1)
})

const slot = () => document.querySelector('.slot')?.textContent?.trim()
/** The position of an hour on a day of the week. 0 is Sunday. */
const at = (day: number, hour: number): readonly [number, number] => {
  // Assumes that the grid starts at midnight, so folded hours would shift the result. Fractions
  // are allowed: 8.3 is 8:18.
  const { left, top } = boxOf(columns()[day])
  return [left + 20, top + hour * hourHeight()]
}
const click = async (day: number, hour: number): Promise<void> => {
  await mouse('press', ...at(day, hour))
  await mouse('release', ...at(day, hour))
}
/** The times in the card for a new event. */
const cardTimes = () =>
  ['Start time', 'End time'].map(
    name => (page.getByRole('combobox', { name }).query() as HTMLInputElement | null)?.value,
  )

test('free time is selected with a click, and becomes an event with Enter, a double click or a drag', async () => {
  const { usage } = await openWeek(TEA)
  await expect.poll(place).toBe('3 9:00')
  await click(1, 8.3)
  // 8:18 is rounded down to the quarter hour, and a click selects 30 minutes from there.
  await expect.poll(slot).toBe('8:15 AM – 8:45 AM')
  await userEvent.keyboard('{Escape}')
  await expect.poll(slot).toBeUndefined()

  await click(1, 8.3)
  await expect.poll(slot).toBeDefined()
  // Enter presses a button that was clicked meanwhile.
  await page.getByRole('button', { name: 'Thu 9' }).click()
  await userEvent.keyboard('{Enter}')
  // The focused button takes the key, so no card opens, but the selection stays. The next click in
  // the grid makes Enter work for it again.
  expect([slot(), cardTimes()]).toEqual(['8:15 AM – 8:45 AM', [undefined, undefined]])
  await click(1, 8.3)
  await userEvent.keyboard('{Enter}')
  await expect.poll(cardTimes).toEqual(['8:15 AM', '8:45 AM'])
  await userEvent.keyboard('{Escape}')
  await expect.poll(cardTimes).toEqual([undefined, undefined])

  // Dragged upwards, from 11:54 to 10:18. The selection covers the quarter hours of both ends in
  // full, so it runs from 10:15 to 12:00.
  await mouse('press', ...at(2, 11.9))
  await mouse('move', ...at(2, 11))
  await mouse('move', ...at(2, 10.3))
  await expect.poll(slot).toBe('10:15 AM – 12 PM')
  await mouse('release', ...at(2, 10.3))
  await expect.poll(cardTimes).toEqual(['10:15 AM', '12:00 PM'])
  await userEvent.keyboard('{Escape}')
  await expect.poll(cardTimes).toEqual([undefined, undefined])

  const column = page.elementLocator(columns()[5] ?? document.body)
  // The position is relative to the column: 9.1 hours are 9:06, which gives a start at 9:00.
  await column.dblClick({ position: { x: 20, y: 9.1 * hourHeight() } })
  await expect.poll(cardTimes).toEqual(['9:00 AM', '9:30 AM'])
  await userEvent.keyboard('{Escape}')
  await expect.poll(cardTimes).toEqual([undefined, undefined])

  // A click beside the details of an event closes them and selects the free time below.
  await click(3, 9.5)
  await expect.element(page.getByRole('dialog', { name: 'Tea' })).toBeVisible()
  await click(1, 14.1)
  await expect.poll(slot).toBe('2 PM – 2:30 PM')
  // Closing the details returns the focus to the chip. Enter must still open a card for the
  // selected time and not the details of the event.
  await expect.poll(() => document.activeElement).toBe(chip())
  await userEvent.keyboard('{Enter}')
  await expect.poll(cardTimes).toEqual(['2:00 PM', '2:30 PM'])
  // One report for each card opened, in order. The Enter that went to the button has left none.
  expect(usage('calendar_event_create_opened')).toMatchObject([
    { source: 'slot_key' },
    { source: 'slot_drag' },
    { source: 'slot_dblclick' },
    { source: 'slot_key' },
  ])
})

test('Enter does not replace an open card, although free time was selected before', async () => {
  const { shown } = await openWeek(TEA)
  await expect.poll(place).toBe('3 9:00')
  await click(1, 14.1)
  await expect.poll(slot).toBe('2 PM – 2:30 PM')
  Object.assign(shown, { createNonce: 1 })
  // Opened from outside the grid, the card starts at the next full hour after 10:40 and not at the
  // selected 2 PM.
  await expect.poll(cardTimes).toEqual(['11:00 AM', '11:30 AM'])
  // This also happens when the focused control of the card disappears.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  // No control has the focus now, so the key could reach the selection, which would put 2 PM into
  // the card.
  await userEvent.keyboard('{Enter}')
  expect(cardTimes()).toEqual(['11:00 AM', '11:30 AM'])
})
