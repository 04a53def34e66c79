/*
 * Renders the whole calendar pane in a real browser and checks what a user sees, hears or reaches
 * with the keyboard. `openWeek` answers the pane's requests with the given events, mounts it and
 * waits until the store holds them. The tests then measure the rendered events or change the store
 * and poll, since rendering follows later. Clock, window size and time zone are fixed before each
 * test, because the expected positions and labels depend on them.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, nextTick } from 'vue'
import { UNTITLED } from '#shared/calendar/event-title.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendarCollabFeature } from '../collaboration-gate.ts'
import { useCalendar } from '../store/use-calendar.ts'
import CalendarPane from './calendar-pane.vue'
import { personColumns } from './person-columns.ts'

/** An event on Wednesday, 8 May 2024, from 9:00 to 10:00 unless `fields` say otherwise. */
const event = (title: string, fields: Partial<CalendarEvent> = {}): CalendarEvent =>
  exampleEvent({
    id: title,
    title,
    startTime: '2024-05-08T09:00:00Z',
    endTime: '2024-05-08T10:00:00Z',
    ...fields,
  })

const at = (day: number, from: string, to: string) => ({
  startTime: `2024-05-0${day}T${from}:00Z`,
  endTime: `2024-05-0${day}T${to}:00Z`,
})

/**
 * The end is the day after the last one, as calendars store it: `allDay(7, 8)` runs from
 * 2024-05-07 to 2024-05-09.
 */
const allDay = (first: number, last: number) => ({
  allDay: true,
  startTime: `2024-05-0${first}`,
  endTime: `2024-05-0${last + 1}`,
})

beforeEach(async () => {
  // Only `Date` is replaced. Timers stay real, as polling and rendering need them to go on.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2024-05-08T10:40:00Z') })
  localStorage.clear()
  // Set before the first rendering, because the week opens at the current hour.
  localStorage.setItem('vedovud.calendar.referenceTimezone', '"UTC"')
  await page.viewport(1100, 700)
  // Vitest runs the returned function after each test.
  return () => vi.useRealTimers()
})

/** Renders the week of 5 May 2024 in UTC with these events. */
const openWeek = async (events: readonly CalendarEvent[], props: Record<string, unknown> = {}) => {
  // The bridge has to be there before the pane is mounted and asks for events. The cache is empty,
  // so all events come from `listEvents`.
  openPageBridge({
    calendar: {
      listEventsCached: () => ({ success: true, data: { events: [] } }),
      listEvents: () => ({ success: true, data: { events } }),
    },
  })
  showComponent(() =>
    h('div', { style: 'display: flex; height: 700px' }, h(CalendarPane, { active: true, ...props })),
  )
  const calendar = useCalendar()
  calendar.pinnedTimezones = ['UTC']
  // Counts the events in the store, not those on screen. Unreadable and repeated events count here
  // too, although the grid leaves them out.
  await expect.poll(() => calendar.events.length).toBe(events.length)
  return { calendar }
}

/**
 * In document order, which several tests compare with the expected order of the events.
 */
const chips = () => [...document.querySelectorAll<HTMLElement>('[data-event-id]')]
/**
 * An event that is not rendered gives an empty rectangle at 0, 0.
 */
const placeOf = (id: string): DOMRect =>
  chips()
    .find(({ dataset }) => dataset.eventId === id)
    ?.getBoundingClientRect() ?? new DOMRect()
/** What a screen reader says about the focused element. */
const focused = () =>
  document.activeElement?.ariaLabel ?? document.activeElement?.textContent?.trim().replace(/\s+/g, ' ')

test('events are placed at their hours, and side by side where they overlap', async () => {
  const { calendar } = await openWeek([
    event('alone', at(7, '09:30', '11:00')),
    event('first', at(8, '09:00', '10:00')),
    event('second', at(8, '09:00', '11:00')),
  ])
  // The height of one hour in pixels, which the grid sets as a style property.
  const hour = Number.parseFloat(
    document.querySelector<HTMLElement>('.week')?.style.getPropertyValue('--hour') ?? '',
  )
  // The week starts on Sunday, 5 May, so index 2 is Tuesday, 7 May.
  const column = document.querySelectorAll('.day-column')[2]?.getBoundingClientRect() ?? new DOMRect()
  const alone = placeOf('alone')
  expect(hour).toBeGreaterThan(14)
  // 9:30 lies 9.5 hours below the top of the column, and the event lasts 1.5 hours. It is drawn
  // one pixel shorter, which the sum adds again.
  expect([alone.top - column.top, alone.bottom - alone.top + 1].map(Math.round)).toEqual(
    [9.5 * hour, 1.5 * hour].map(Math.round),
  )
  expect(Math.round(column.right - alone.right)).toBe(8)
  const [first, second] = [placeOf('first'), placeOf('second')]
  // Both are on Wednesday, so they lie to the right of Tuesday's column.
  expect(first.left).toBeGreaterThan(column.right)
  expect(Math.round(second.left - first.right)).toBe(2)

  calendar.setWorkHours(10, 18)
  calendar.setCollapseOffHours(true, 'settings')
  // `first` ends at 10:00, just when the working hours begin, and is hidden. The other two last
  // until 11:00 and stay.
  await expect.poll(() => chips().map(chip => chip.dataset.eventId)).toEqual(['alone', 'second'])
  await page.getByRole('button', { name: 'Show one event outside the working hours' }).click()
  await expect.poll(() => chips().length).toBe(3)
  // The pressed button has disappeared.
  await expect.poll(() => chips().some(chip => chip === document.activeElement)).toBe(true)
})

test('a half-hour event shows as much of its title as fits, even of a long word', async () => {
  await openWeek([event('My Besprechungsvorbereitung', at(8, '09:00', '09:30'))])
  const title = document.querySelector('[data-event-id] b') ?? expect.unreachable()
  const text = [...title.childNodes].find(({ textContent }) => textContent?.includes('My')) ?? title
  // Measures a single letter, since the rectangle of a whole word could span two lines.
  const topOf = (words: string): number | undefined => {
    const letter = new Range()
    letter.setStart(text, text.textContent?.indexOf(words) ?? 0)
    letter.setEnd(text, letter.startOffset + 1)
    return letter.getBoundingClientRect().top
  }
  // Equal tops mean that the long word begins in the first line instead of moving down as a whole.
  expect(topOf('Besprechung')).toBe(topOf('My'))
})

test('a long word in a title goes on in the next line only where an event has the width of its day', async () => {
  const twoHours = (day: number, id: string) =>
    event('Besprechungsvorbereitung', { id, ...at(day, '09:00', '11:00') })
  await openWeek([twoHours(7, 'alone'), twoHours(8, 'first'), twoHours(8, 'second')])
  const lines = chips().map(chip => {
    const title = chip.querySelector('b') ?? expect.unreachable()
    // Height divided by line height gives the number of lines.
    return title.clientHeight / Number.parseFloat(getComputedStyle(title).lineHeight)
  })
  // The event alone on its day breaks the word into two lines. The two that share a day keep it in
  // one.
  expect(lines).toEqual([2, 1, 1])
})

test('events at the very start or end of the day can be read', async () => {
  // Both events have no duration, so their height cannot come from their times.
  await openWeek([event('first', at(8, '00:00', '00:00')), event('last', at(8, '23:59', '23:59'))])
  const column = document.querySelectorAll('.day-column')[3]?.getBoundingClientRect() ?? new DOMRect()
  const [first, last] = [placeOf('first'), placeOf('last')]
  // Each gets a minimum height of 18 pixels.
  expect([first.height, last.height].map(Math.round)).toEqual([18, 18])
  expect(first.top).toBeCloseTo(column.top, 0)
  // The last event has to move up for this: 23:59 is only a sixtieth of an hour above the end of
  // the column.
  expect(last.bottom).toBeCloseTo(column.bottom, 0)
})

test('an event of several days shows its title even if midnight is out of view', async () => {
  await openWeek([event('on call', { startTime: '2024-05-06T18:00:00Z', endTime: '2024-05-09T08:00:00Z' })])
  const hours = document.querySelector('.week-scroll') ?? expect.unreachable()
  const shownTitles = () =>
    chips().filter(chip => {
      // A title counts only if its full height is inside the scrolled area.
      const [title, view] = [chip.querySelector('b'), hours].map(element => element?.getBoundingClientRect())
      return title && view && title.top >= view.top && title.bottom <= view.bottom
    })
  // Moves midnight out of view. The parts on Tuesday, Wednesday and Thursday begin at midnight, so
  // their titles must not stay at the top of their boxes.
  hours.scrollTop = 200
  await expect.poll(() => shownTitles().length).toBe(3)
})

test("on a computer in Tokyo, a calendar in New York's zone shows that zone's times and dates", async () => {
  await cdp().send('Emulation.setTimezoneOverride', { timezoneId: 'Asia/Tokyo' })
  // The override belongs to the browser page and not to the component, so it has to be taken back
  // for later tests.
  onTestFinished(async () => {
    await cdp().send('Emulation.setTimezoneOverride', { timezoneId: '' })
  })
  const hour = (id: string, startTime: string) =>
    event(id, { startTime, endTime: new Date(Date.parse(startTime) + 3_600_000).toISOString() })
  const { calendar } = await openWeek([
    hour('before the change in March', '2024-03-10T06:30:00Z'),
    hour('after it', '2024-03-10T07:30:00Z'),
    hour('in that week', '2024-03-16T13:00:00Z'),
    event('fair', { allDay: true, startTime: '2024-03-11', endTime: '2024-03-12' }),
    hour('before the change in November', '2024-11-03T04:30:00Z'),
    hour('between two and two', '2024-11-03T06:30:00Z'),
    hour('in this week', '2024-11-09T14:00:00Z'),
  ])
  // 10:40 in UTC is 19:40 in Tokyo, which proves that the override works.
  expect(new Date().getHours()).toBe(19)
  calendar.setReferenceTz('America/New_York')

  /** The place of an event on screen, such as "Sun 10 1:30". */
  const placeIn = (chip: HTMLElement): string => {
    const { left, top } = chip.getBoundingClientRect()
    // Takes the last day that begins at or before the event's left edge. One pixel is allowed for
    // rounding.
    const head = [...document.querySelectorAll('.day-head')].findLast(
      day => day.getBoundingClientRect().left <= left + 1,
    )
    const column = chip.closest('.day-column')
    // A column covers 24 hours, so its height gives the scale. An all-day event is in no column
    // and gets no hour.
    const hours = column && (top - column.getBoundingClientRect().top) / (column.clientHeight / 24)
    return `${head?.textContent?.trim()}${hours === null ? '' : ` ${Math.round(hours * 10) / 10}`}`
  }
  const shown = () => chips().map(chip => `${chip.dataset.eventId}: ${placeIn(chip)}`)
  // New York's clocks jump from 2:00 to 3:00 on 10 March. 06:30 UTC is therefore 1:30 there, and
  // an hour later it is 3:30.
  calendar.rangeFirstDay = '2024-03-10'
  await expect
    .poll(shown)
    .toEqual([
      'fair: Mon 11',
      'before the change in March: Sun 10 1.5',
      'after it: Sun 10 3.5',
      'in that week: Sat 16 9',
    ])
  // On 3 November the hour from 1:00 to 2:00 comes twice. 06:30 UTC falls in the second one, at
  // 1:30 and not at 2:30.
  calendar.rangeFirstDay = '2024-11-03'
  await expect
    .poll(shown)
    .toEqual([
      'before the change in November: Sun 3 0.5',
      'between two and two: Sun 3 1.5',
      'in this week: Sat 9 9',
    ])
  // A double click on a pinned zone makes it the calendar's zone. 14:00 UTC then moves from 9 to
  // 14, while the week stays.
  await page.getByRole('button', { name: 'UTC', exact: true }).dblClick()
  await expect.poll(shown).toContain('in this week: Sat 9 14')
  expect(calendar.rangeFirstDay).toBe('2024-11-03')
})

test('the hours keep their height until the events of another week are loaded', async () => {
  // Three all-day events on the same day need three rows, which makes the area above the hours
  // tall.
  const { calendar } = await openWeek(['fair', 'trip', 'visit'].map(title => event(title, allDay(8, 8))))
  // Keeps the next week loading until the test resolves it, so that the state in between can be
  // measured.
  const server = Promise.withResolvers<void>()
  openPageBridge({
    calendar: {
      listEventsCached: () => ({ success: true, data: { events: [] } }),
      listEvents: async () => {
        await server.promise
        return { success: true, data: { events: [] } }
      },
    },
  })
  const roomForBars = () => document.querySelector('.week-all-day')?.clientHeight ?? 0
  await expect.poll(() => chips().length).toBe(3)
  const before = roomForBars()
  calendar.goToNextWeek()
  await expect.poll(() => chips().length).toBe(0)
  // The old events are gone, but their room stays until the answer arrives. Otherwise the hours
  // would jump twice, once now and once after loading.
  expect(roomForBars()).toBe(before)
  server.resolve()
  await expect.poll(roomForBars).toBeLessThan(before)
})

test('the arrow keys move through all events and stop at the last one', async () => {
  await openWeek([
    event('late', at(8, '12:00', '13:00')),
    event('early', at(8, '08:00', '08:30')),
    event('monday', at(6, '15:00', '16:00')),
    event('fair', allDay(8, 9)),
    event('trip', allDay(7, 8)),
  ])
  // Only one event at a time can be reached with Tab. The arrow keys move this place along with
  // the focus.
  const inTabOrder = () => chips().filter(({ tabIndex }) => tabIndex === 0)
  expect(inTabOrder().map(({ dataset }) => dataset.eventId)).toEqual(['trip'])
  inTabOrder()[0]?.focus()
  const passed = [focused()]
  // Presses the key once per event, which is once more than needed to reach the last. `late` is
  // therefore expected twice.
  for (const _ of chips()) {
    await userEvent.keyboard('{ArrowDown}')
    passed.push(focused())
  }
  // All-day events come first, then the others by day and hour, whatever their order in the list.
  expect(passed).toEqual([
    'trip',
    'fair',
    'monday, 3 PM – 4 PM',
    'early, 8 AM – 8:30 AM',
    'late, 12 PM – 1 PM',
    'late, 12 PM – 1 PM',
  ])
  await userEvent.keyboard('{ArrowUp}')
  expect(focused()).toBe('early, 8 AM – 8:30 AM')
  expect(inTabOrder().map(({ dataset }) => dataset.eventId)).toEqual(['early'])
  // Their weekdays are part of the label, since the keyboard moves across days without any visible sign.
  await expect.element(page.getByRole('group', { name: 'Mon 6' })).toMatchTextContent('monday')
  await expect
    .element(page.getByRole('button', { name: 'trip' }))
    .toHaveAccessibleDescription('Tue 7 – Wed 8')
})

test('the keyboard scrolls the hours of an empty week, and moves through the events of a full one', async () => {
  await openWeek([])
  const hours = document.querySelector<HTMLElement>('.week-scroll')
  if (!hours) throw new Error('The grid shows no hours')
  await expect.poll(() => hours.scrollHeight).toBeGreaterThan(hours.clientHeight)
  // Without events the scrolling area itself takes the focus, so that the browser's own arrow keys
  // scroll it.
  hours.focus()
  const before = hours.scrollTop
  await userEvent.keyboard('{ArrowDown}')
  await expect.poll(() => hours.scrollTop).toBeGreaterThan(before)

  useCalendar().events = [event('Stand-up')]
  // With an event to focus, the area leaves the tab order.
  await expect.poll(() => hours.tabIndex).toBe(-1)
})

test('the arrow keys move from day to day, and on into the next week', async () => {
  const { calendar } = await openWeek([])
  const wednesday = page.getByRole('button', { name: 'Wed 8' })
  // Today is the 8th by the replaced clock.
  await expect.element(wednesday).toHaveAttribute('aria-current', 'date')
  wednesday.element().focus()
  // End goes to Saturday, the 11th. The next step leaves the week, so the following one has to be
  // rendered before its Sunday can take the focus.
  await userEvent.keyboard('{End}{ArrowRight}')
  await expect.poll(focused).toBe('Sun 12')
  expect(calendar.rangeFirstDay).toBe('2024-05-12')
  await expect.element(page.getByRole('button', { pressed: true })).toHaveTextContent('Sun 12')
  await userEvent.keyboard('{ArrowLeft}')
  await expect.poll(focused).toBe('Sat 11')
})

test('the week is rendered whatever an event contains, and no script in it runs', async () => {
  // As HTML, this would create an image that fails to load and runs its handler. As text it is
  // merely shown.
  const markup = '<img src=x onerror="document.title = 1">'
  const twice = event('twice')
  // The id contains characters with a meaning in CSS selectors, and the colour tries to add a
  // second declaration.
  await openWeek([
    event(markup, {
      id: '"]:is(*)',
      location: markup,
      providerEventColor: 'red;background:url(//x.example)',
    }),
    event('unreadable', { startTime: 'soon', endTime: '2024-13-40' }),
    event('backwards', at(9, '12:00', '11:00')),
    event(UNTITLED, { id: 'untitled' }),
    twice,
    twice,
  ])
  // The event without readable times is missing, and the one listed twice appears once.
  expect(
    chips()
      .map(({ dataset }) => dataset.eventId)
      .sort(),
  ).toEqual(['"]:is(*)', 'backwards', 'twice', 'untitled'])
  expect(document.querySelector('.week img')).toBeNull()
  expect(document.querySelector('.week')?.innerHTML).not.toContain('url(//')
  expect(chips()[0]?.ariaLabel).toBe('(No title), 9 AM – 10 AM')
  chips()[0]?.focus()
  // Three steps lead from the first of four events to the last. The fourth must change nothing.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}{ArrowDown}')
  // The event ends before it starts, so its label names only the start.
  expect(focused()).toBe('backwards, 12 PM')
})

test('when days are split by person, each person has their own columns', async () => {
  const colleague = {
    email: 'ben@example.com',
    visible: true,
    viewType: 'free_busy',
    isLoading: false,
    errorCode: null,
    color: '#d50000',
    preview: false,
    name: 'Ben',
  } as const
  const bens = [event('bens', { accountId: 'ben' }), event('holiday', { ...allDay(8, 8), accountId: 'ben' })]
  const overlay = { ...colleague, events: bens }
  const { calendar } = await openWeek([event('own')], { people: personColumns([overlay]) })
  calendar.daysShown = 3
  calendar.rangeFirstDay = '2024-05-08'
  localStorage.setItem('vedovud.calendar.collabOverride', '1')
  useCalendarCollabFeature()
  // Colleagues listed before this tick would be requested from the server.
  await nextTick()
  calendar.colleagueOverlays = [overlay]
  await expect.poll(() => chips().length).toBe(3)
  const [own, ben] = [page.getByText('You'), page.getByText('Ben', { exact: true })].map(head =>
    head.element().parentElement?.getBoundingClientRect(),
  )
  // Compares only left and right edges: a person's columns lie within the width of their heading.
  const isBelow = (chip: DOMRect, head: DOMRect | undefined) =>
    !!head && head.left <= chip.left && chip.right <= head.right
  expect([
    isBelow(placeOf('own'), own),
    isBelow(placeOf('bens'), ben),
    isBelow(placeOf('holiday'), ben),
  ]).toEqual([true, true, true])
  // The colleague's days cannot be selected.
  expect(document.querySelectorAll('.day-head')).toHaveLength(6)
  // Three days for each of two people make six headings, but only the user's own three are
  // buttons.
  expect(document.querySelectorAll('button.day-head')).toHaveLength(3)
  const marked = chips().filter(({ title }) => title === 'Ben is busy')
  // With access to free and busy times only, the titles are replaced, so the events are told apart
  // by id.
  expect(marked.map(({ dataset }) => dataset.eventId)).toEqual(['holiday', 'bens'])
  // With full access the event's own title appears, followed by the person and a note that it is a
  // preview.
  calendar.colleagueOverlays = [{ ...overlay, viewType: 'full', preview: true }]
  await expect.poll(() => chips().map(({ title }) => title)).toContain('bens\nBen · Preview')
})
