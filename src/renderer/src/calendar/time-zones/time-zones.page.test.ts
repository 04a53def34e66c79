/*
 * Drives the calendar pane and the time zone controls in a real browser, with a fixed date and a
 * page bridge that gives prepared answers. Each test opens the same week, turns hours into pixel
 * positions by measuring the rendered boxes, moves the mouse or presses keys there, and then reads
 * the texts, the focus or the store. Rendering follows input with a delay, so most results are
 * polled for. Positions must be measured after the layout has settled, and again once it has
 * changed.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick } from 'vue'
import { setLocale } from '#renderer/core/i18n/i18n.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import CalendarPane from '../grid/calendar-pane.vue'
import { useCalendar } from '../store/use-calendar.ts'
import AddTimeZone from './add-time-zone.vue'

/**
 * On the dates of the example week New York is at UTC-4, Tokyo 13 hours ahead of it, and Kolkata 9
 * hours and 30 minutes ahead.
 */
const [NEW_YORK, TOKYO, KOLKATA] = ['America/New_York', 'Asia/Tokyo', 'Asia/Kolkata'] as const

/** A Wednesday, 11 o'clock in New York. */
const TEA = exampleEvent({
  id: 'tea',
  title: 'Tea',
  startTime: '2024-05-08T15:00:00.000Z',
  endTime: '2024-05-08T16:00:00.000Z',
  accountEmail: 'ada@example.com',
})

beforeEach(async () => {
  // Replaces Date alone. The real timers go on running, which polling and rendering depend on. The
  // moment is 10:40 in New York, on the day of the example event.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2024-05-08T14:40:00Z') })
  // Settings that an earlier test left in the storage would otherwise carry over.
  localStorage.clear()
  await page.viewport(1100, 700)
  // Vitest runs the returned function after each test.
  return () => vi.useRealTimers()
})

/** Opens the week of 5 May in New York's zone, with Tokyo and Kolkata pinned. */
const openWeek = async () => {
  const usage = recordCalls<[name: string, properties: object]>()
  openPageBridge({
    tracking: { event: usage.answer },
    config: { setLocale: () => true },
    calendar: {
      // The cache answers with nothing, so the one event that openWeek waits for below can only
      // come from listEvents.
      listEventsCached: () => ({ success: true, data: { events: [] } }),
      listEvents: () => ({ success: true, data: { events: [TEA] } }),
      getEvent: () => ({ success: true, data: null }),
      // Accepts the change that is saved when a test drags the event to another time.
      updateEvent: () => ({ success: true, data: { eventId: 'tea', htmlLink: '' } }),
    },
  })
  showComponent(() =>
    h('div', { style: 'display: flex; height: 700px' }, [h(CalendarPane, { active: true }), h(AddTimeZone)]),
  )
  const calendar = useCalendar()
  calendar.setReferenceTz(NEW_YORK)
  calendar.pinnedTimezones = [NEW_YORK, TOKYO, KOLKATA]
  await expect.poll(() => calendar.events.length).toBe(1)
  // Positions taken while the columns are still moving would send the mouse to the wrong hour.
  await boxAtRest(() => document.querySelector('.day-column'))
  return {
    calendar,
    // The alternatives are anchored separately: names that begin with "cal_timezone", or names
    // that end in "event_create_opened".
    reported: () => usage.calls.filter(([name]) => /^cal_timezone|event_create_opened$/.test(name)),
  }
}

/**
 * Without a match it gives a box of zeros instead of throwing, so a poll can go on until the
 * element appears.
 */
const boxOf = (selector: string, index = 0): DOMRect =>
  document.querySelectorAll(selector)[index]?.getBoundingClientRect() ?? new DOMRect()
/**
 * Runs of white space become one space, so that the line breaks of the markup don't matter.
 */
const textsOf = (selector: string): readonly string[] =>
  [...document.querySelectorAll(selector)].map(
    ({ textContent }) => textContent?.trim().replace(/\s+/g, ' ') ?? '',
  )

/** A position on the hours of a zone in the planner, counted from the start of the day. */
const inPlanner = (hour: number): readonly [number, number] => {
  // Uses the second row of cells. A row spans 24 hours, so hour 6 lies a quarter of the width from
  // the edge where the day begins.
  const { left, right, width, top } = boxOf('.cells', 1)
  const distance = (hour / 24) * width
  return [document.dir === 'rtl' ? right - distance : left + distance, top + 10]
}
/**
 * Days count from 0, so 3 is Wednesday in a week that begins on Sunday. The column's height stands
 * for 24 hours.
 */
const inGrid = (day: number, hour: number): readonly [number, number] => {
  const { left, top, height } = boxOf('.day-column', day)
  return [left + 20, top + (hour * height) / 24]
}
/**
 * Press and release are at the same point, without a move between them that could make it a drag.
 */
const click = async (place: readonly [number, number]): Promise<void> => {
  await mouse('press', ...place)
  await mouse('release', ...place)
}
const point = (place: readonly [number, number]): Promise<void> => mouse('move', ...place, { isHeld: false })

/** The times in the card for a new event. */
const cardTimes = () =>
  ['Start time', 'End time'].map(
    name => (page.getByRole('combobox', { name }).query() as HTMLInputElement | null)?.value,
  )

test('a time selected in the planner becomes an event with a click on it in the grid', async () => {
  const { calendar, reported } = await openWeek()
  // 9.7 is 9:42, and the click selects the whole hour from 9 to 10. The second click, at 9:12, is
  // inside that hour and clears it.
  await click(inPlanner(9.7))
  await expect.poll(() => textsOf('.planned')).toEqual(['Meeting 9 AM – 10 AM'])
  await click(inPlanner(9.2))
  await expect.poll(() => textsOf('.planned')).toEqual([])

  // Dragged backwards in time. The half hours nearest to 16.6 and 15.1 are 16:30 and 15:00, which
  // makes the 3 half hours in the report at the end.
  await mouse('press', ...inPlanner(16.6))
  await mouse('move', ...inPlanner(16))
  await mouse('move', ...inPlanner(15.1))
  await mouse('release', ...inPlanner(15.1))
  await expect.poll(() => textsOf('.planned')).toEqual(['Meeting 3 PM – 4:30 PM'])
  // The selected time has been scrolled into view.
  await expect
    .poll(() => {
      const [box, view] = [boxOf('.planned'), boxOf('.week-scroll')]
      return [box.top >= view.top - 1, box.bottom <= view.bottom + 1]
    })
    .toEqual([true, true])
  // Many people double-click whatever they want to open.
  await click(inGrid(3, 15.5))
  // The second press of a double click. The report at the end has a single
  // calendar_event_create_opened, so this press must not open another card.
  await mouse('press', ...inGrid(3, 15.5), { clickCount: 2 })
  await mouse('release', ...inGrid(3, 15.5), { clickCount: 2 })
  await expect.poll(cardTimes).toEqual(['3:00 PM', '4:30 PM'])
  await userEvent.keyboard('{Escape}')
  // Undefined means that the fields are gone; an empty field would give an empty string.
  await expect.poll(cardTimes).toEqual([undefined, undefined])

  // A click beside it only removes it; the next click selects free time as usual.
  await click(inGrid(1, 15.1))
  await expect.poll(() => calendar.plannerSelection).toBeNull()
  expect(textsOf('.slot')).toEqual([])
  await click(inGrid(1, 15.1))
  await expect.poll(() => textsOf('.slot')).toEqual(['3 PM – 3:30 PM'])
  // The list must have exactly these entries, so removing a selection reports nothing. Further
  // properties inside an entry are allowed.
  expect(reported()).toMatchObject([
    ['cal_timezone_planner_selected', { duration_half_hours: 2 }],
    ['cal_timezone_planner_selected', { duration_half_hours: 3 }],
    ['calendar_event_create_opened', { source: 'planner_box' }],
  ])
})

test('a time selected in the planner replaces the one selected in the grid', async () => {
  await openWeek()
  await click(inGrid(1, 15.1))
  await expect.poll(() => textsOf('.slot')).toEqual(['3 PM – 3:30 PM'])
  await click(inPlanner(9.7))
  // A single text is left in the list, so the box from the grid is gone.
  await expect.poll(() => textsOf('.slot')).toEqual(['Meeting 9 AM – 10 AM'])
})

test('Escape ends a drag in the planner, and nothing is selected', async () => {
  await openWeek()
  await mouse('press', ...inPlanner(14))
  await mouse('move', ...inPlanner(16))
  // Waits until the drag is visible, as Escape would otherwise have nothing to end.
  await expect.poll(() => boxOf('.selection').width).toBeGreaterThan(0)
  await userEvent.keyboard('{Escape}')
  // The button is still held after Escape. Its release must not complete the selection.
  await mouse('release', ...inPlanner(16))
  await expect.poll(() => document.querySelector('.selection')).toBeNull()
})

test('in right-to-left languages the planner begins at the right, and its last half hour selects the last hour', async () => {
  const { calendar } = await openWeek()
  await setLocale('he-IL')
  // The language outlives the test, and the other tests look for buttons by their English names.
  onTestFinished(async () => void (await setLocale('en-US')))
  await expect.poll(() => document.dir).toBe('rtl')
  await click(inPlanner(0.2))
  // Start and end count half hours from the start of the day, so 0 to 2 is the first hour.
  await expect.poll(() => calendar.plannerSelection).toEqual({ start: 0, end: 2, day: 3 })
  await click(inPlanner(23.8))
  // 23.8 lies between the half hours 47 and 48. An hour from 47 would end at 49, after the end of
  // the day, so the selection is 46 to 48.
  await expect.poll(() => calendar.plannerSelection).toEqual({ start: 46, end: 48, day: 3 })
})

test('after answering the notice about a new zone, the focus stays with the time zones', async () => {
  const { calendar } = await openWeek()
  calendar.systemTzBannerZone = TOKYO
  const follow = page.getByRole('button', { name: 'Switch the calendar' })
  await expect.element(follow).toBeVisible()
  follow.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(follow).not.toBeInTheDocument()
  // When a focused element is removed, the browser drops the focus to the body, and keyboard users
  // lose their place.
  await expect.poll(() => document.activeElement).not.toBe(document.body)
})

test.each(['planner', 'gutter'] as const)(
  'the keyboard stays with the time zones when the last other one goes from the %s',
  async layout => {
    const { calendar } = await openWeek()
    calendar.pinnedTimezones = [NEW_YORK, TOKYO]
    calendar.setTimezoneLayout(layout)
    // The button is looked up without polling below, so the chosen layout has to be rendered
    // first.
    await nextTick()
    const remove = page.getByRole('button', { name: 'Remove Tokyo' })
    remove.element().focus()
    await userEvent.keyboard('{Enter}')
    await expect.element(remove).not.toBeInTheDocument()
    const heads = document.querySelector('.zone-heads')
    // Without an element for the heads this is undefined, which fails as well.
    await expect.poll(() => heads?.contains(document.activeElement)).toBe(true)
  },
)

test('a click on an event selects its hours in the planner, without a second box over the event', async () => {
  await openWeek()
  await click([boxOf('[data-event-id]').left + 10, boxOf('[data-event-id]').top + 10])
  const dayStart = () => boxOf('.selection').left - boxOf('.cells').left
  // The event begins at 15:00 UTC, 11 o'clock in New York, so the selection starts at 11/24 of the
  // row.
  await expect.poll(() => Math.round((dayStart() / boxOf('.cells').width) * 24)).toBe(11)
  expect(textsOf('.planned')).toEqual([])
})

test('a week that begins with a change of the clocks shows the offset after the change', async () => {
  const { calendar } = await openWeek()
  calendar.addTimezone('Europe/Berlin')
  calendar.setReferenceTz('Europe/Berlin')
  // On this Sunday Berlin goes from UTC+1 to UTC+2 at 2 o'clock. An offset taken at midnight would
  // still be GMT+1.
  calendar.goToDay(2024, 3, 31)
  await expect.poll(() => textsOf('.zone-heads .one-line')).toEqual(['GMT+2'])
  expect(textsOf('.planner .abbreviation').at(-1)).toBe('GMT+2')
})

test('the lens shows the time at the pointer, and disappears over an event or outside the days', async () => {
  const { calendar } = await openWeek()
  // 13.3 is 1:18 PM on Monday, which the lens rounds down to 1:15 PM. Tokyo is then at 2:15 AM on
  // Tuesday, and Kolkata at 10:45 PM on Monday.
  await point(inGrid(1, 13.3))
  await expect
    .poll(() => textsOf('.lens-row'))
    .toEqual([
      expect.stringMatching(/New York\s?1:15 PM\s?Mon/),
      expect.stringMatching(/Tokyo\s?2:15 AM\s?Tue/),
      expect.stringMatching(/Kolkata\s?10:45 PM\s?Mon/),
    ])
  const tea = boxOf('[data-event-id]')
  await point([tea.left + 10, tea.top + 10])
  await expect.poll(() => textsOf('.lens-row')).toEqual([])
  // Brings the lens back first, because an empty list after the next move would prove nothing if
  // it had been empty before.
  await point(inGrid(1, 13.3))
  await expect.poll(() => textsOf('.lens-row').length).toBe(3)
  await point([boxOf('.day-head', 2).left, boxOf('.day-head', 2).top + 5])
  await expect.poll(() => textsOf('.lens-row')).toEqual([])
  await point(inGrid(1, 13.3))
  await expect.poll(() => textsOf('.lens-row').length).toBe(3)
  calendar.pinnedTimezones = [NEW_YORK]
  await expect.poll(() => textsOf('.lens-row')).toEqual([])
})

test.each([
  ['into another day', 7, 3, 'Sun'],
  ['within a single day', 1, 0, 'Thu'],
] as const)(
  'the lens follows an event %s and stays in sight',
  async (_where, daysShown, days, dayInTokyo) => {
    const { calendar } = await openWeek()
    calendar.setDaysShown(daysShown)
    await expect.poll(() => document.querySelectorAll('.day-column').length).toBe(daysShown)
    const { left, top } = await boxAtRest(() => document.querySelector('[data-event-id]'))
    const { width, height } = boxOf('.day-column')
    // Moves the event 2.5 hours down, from 11 AM to 1:30 PM in New York, which is 2:30 AM on the
    // next day in Tokyo. Three columns to the right of Wednesday is Saturday, hence "Sun"; without
    // a change of column it is "Thu".
    const end = [left + 20 + days * width, top + 20 + (2.5 * height) / 24] as const
    await mouse('press', left + 20, top + 20)
    await mouse('move', left + 20, top + 30)
    await mouse('move', ...end)
    await expect.poll(() => textsOf('.lens-row')[1]).toMatch(RegExp(`2:30 – 3:30 AM\\s?${dayInTokyo}`))
    const card = await boxAtRest(() => document.querySelector('.lens-card'))
    const view = boxOf('.week-scroll')
    expect(view.left <= card.left && card.right <= view.right).toBe(true)
    expect(view.top <= card.top && card.bottom <= view.bottom).toBe(true)
    await mouse('release', ...end)
    await expect.poll(() => document.querySelector('.lens-card.is-range')).toBeNull()
  },
)

test('zones can be moved beside the hours and back, made the reference zone, and removed', async () => {
  const { calendar, reported } = await openWeek()
  const zones = page.getByRole('button', { name: 'Add a time zone' })
  await zones.click()
  await page.getByRole('button', { name: 'Beside the hours' }).click()
  await expect.poll(() => document.querySelectorAll('.cells').length).toBe(0)
  const noon = boxOf('.hour-labels > span', 10).top
  // Midnight in Tokyo is 11 AM in New York in May, so its mark must be level with the eleventh
  // hour label. Rounding allows for fractions of a pixel.
  expect(Math.round(boxOf('[data-zone="Asia/Tokyo"] .midnight').top)).toBe(Math.round(noon))
  await page.getByRole('button', { name: 'Above the days' }).click()
  await userEvent.keyboard('{Escape}')
  await expect.element(zones).toHaveFocus()

  await page.getByRole('button', { name: 'Remove Kolkata' }).click()
  await expect.element(page.getByRole('button', { name: 'New York', exact: true })).toHaveFocus()
  // New York is the reference zone already, so this double click must change nothing; the exact
  // list of reports below has no entry for it.
  await page.getByRole('button', { name: 'New York', exact: true }).dblClick()
  await page.getByRole('button', { name: 'Tokyo', exact: true }).dblClick()
  await expect.poll(() => calendar.referenceTz).toBe(TOKYO)
  page.getByRole('button', { name: 'New York', exact: true }).element().focus()
  await userEvent.keyboard(' ')
  await expect.poll(() => calendar.referenceTz).toBe(NEW_YORK)
  // Changing the reference zone leaves the order of the pinned zones as it was.
  expect(calendar.pinnedTimezones).toEqual([NEW_YORK, TOKYO])
  expect(reported()).toEqual([
    ['cal_timezone_layout_changed', { layout: 'gutter' }],
    ['cal_timezone_layout_changed', { layout: 'planner' }],
    ['cal_timezone_removed', { tz: KOLKATA }],
    ['cal_timezone_reference_changed', { tz: TOKYO }],
    ['cal_timezone_reference_changed', { tz: NEW_YORK }],
  ])
})
