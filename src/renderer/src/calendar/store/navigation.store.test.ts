/*
 * Checks which days the week, month and agenda show after navigation, after a change of view,
 * after midnight, after sleep and after travel. Most tests open a calendar at a fixed instant,
 * call its actions and compare the short text that inView makes of the store. Where the date
 * changes by itself, the test moves the clock and then awaits a tick, because a watcher moves the
 * view. The last test looks at the requests to the main process instead, to see which dates are
 * loaded and how often.
 */
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { zonedParts } from '#shared/calendar/zoned-time.ts'
import { openCalendarAt } from '#tests/support/store/calendar-at.ts'
import { openCalendar } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useCreateTarget } from '../grid/drag/create-target.ts'
import type { useCalendar } from './use-calendar.ts'

// It is 23:40 in Berlin, so the next half hour begins at midnight, already on 11 March. The week
// in view holds today, so the selected Monday does not count.
test('a new event begins on the selected day, unless today is on screen', () => {
  const { calendar } = openCalendarAt('2027-03-10T22:40Z', { calendar: 'Europe/Berlin' })
  const { seedForNow } = useCreateTarget()
  const times = () => [seedForNow().startTime, seedForNow().endTime]
  calendar.setPlannerDay(1)
  const today = ['2027-03-11T00:00:00', '2027-03-11T00:30:00']
  expect(times()).toEqual(today)
  calendar.goToNextWeek()
  calendar.setPlannerDay(3)
  // Column 3 of the week from 14 March is the 17th. Only the date comes from the selected day; the
  // time is still that of the next half hour.
  expect(times()).toEqual(['2027-03-17T00:00:00', '2027-03-17T00:30:00'])
  calendar.setViewMode('month')
  // The month view returns to March, which holds today, so the selected day no longer counts.
  expect(times()).toEqual(today)
})

type Calendar = ReturnType<typeof useCalendar>

const HOUR_MS = 3_600_000

// The clocks change on each of these Sundays, so that its length shows whether days are counted by
// the calendar or as 24 hours.
test.each([
  ['America/New_York', '2027-03-10', '2027-03-14', 23],
  ['America/New_York', '2027-11-02', '2027-11-07', 25],
  // On this day, there is no midnight.
  ['America/Santiago', '2024-09-04', '2024-09-08', 23],
])(
  'in %s, a step from %s reaches the week of %s, whose first day has %i hours',
  (zone, today, sunday, hours) => {
    // At noon UTC, it is the same date in Tokyo and in all the zones above, so only the clock
    // change can shift a day.
    const { calendar } = openCalendarAt(`${today}T12:00Z`, { computer: 'Asia/Tokyo', calendar: zone })
    const thisWeek = calendar.rangeFirstDay
    calendar.goToNextWeek()
    expect(calendar.rangeFirstDay).toBe(sunday)
    const { weekDays } = calendar
    expect(weekDays.map(({ labelKey }) => labelKey.slice(-3)).join()).toBe('Sun,Mon,Tue,Wed,Thu,Fri,Sat')
    // Starts that are 24 hours apart would fail here after a Sunday of 25 hours: Monday would
    // begin at 23:00 on Sunday.
    expect(weekDays.map(({ date }) => zonedParts(date, zone).day)).toEqual(
      weekDays.map(({ dayNum }) => dayNum),
    )
    const starts = weekDays.map(({ date }) => date.getTime() / HOUR_MS)
    // The slice shifts the list by one, so each start is compared with the one before. Seven
    // starts give six lengths, beginning with Sunday's.
    expect(starts.slice(1).map((start, day) => start - (starts[day] ?? 0))).toEqual([
      hours,
      24,
      24,
      24,
      24,
      24,
    ])

    // Steps there and back over the clock change must cancel out exactly.
    calendar.goToNextWeek()
    calendar.goToPrevWeek()
    expect(calendar.rangeFirstDay).toBe(sunday)
    calendar.goToPrevWeek()
    expect(calendar.rangeFirstDay).toBe(thisWeek)
  },
)

/**
 * Names only what the current view shows, so a case does not notice changes to the hidden views.
 * The month is read in the computer's own zone, as viewDate is made for that.
 */
const inView = ({ viewMode, rangeFirstDay, plannerDateOffset, viewDate, ...agenda }: Calendar): string => {
  if (viewMode === 'week') return `week from ${rangeFirstDay}, day ${plannerDateOffset}`
  if (viewMode === 'month') return `${viewDate.getMonth() + 1}/${viewDate.getFullYear()}`
  return `${agenda.agendaDaysLoaded} days from ${agenda.agendaFirstDay}`
}

/**
 * The view must change first, because goToDay moves only the current view. The month keeps just
 * its first day, so the 24th is lost and the week stays where it was.
 */
const showDecember = (calendar: Calendar) => {
  calendar.setViewMode('month')
  calendar.goToDay(2027, 12, 24)
}

/**
 * Thirty days from 1 September end on the 30th, which is the last day before the midnight that the
 * test below passes.
 */
const showAgendaOfSeptember = (calendar: Calendar) => {
  calendar.setViewMode('agenda')
  calendar.goToDay(2027, 9, 1)
}

/** Every case starts on Wednesday, 1 September 2027. Its week begins in August. */
test.each<[string, (calendar: Calendar) => void, string]>([
  ['from this week to the month', calendar => calendar.setViewMode('month'), '9/2027'],
  ['from this week to the agenda', calendar => calendar.setViewMode('agenda'), '30 days from 2027-09-01'],
  [
    'from another week to the agenda',
    calendar => {
      // Today is not in the week from 5 September, so the agenda begins with that week's first
      // day.
      calendar.goToNextWeek()
      calendar.setViewMode('agenda')
    },
    '30 days from 2027-09-05',
  ],
  [
    'from this month to the week',
    calendar => {
      // September is in view again and holds today, so the week opens on Wednesday the 1st instead
      // of on the first day of some other month.
      calendar.setViewMode('month')
      calendar.goToNextMonth()
      calendar.goToThisMonth()
      calendar.setViewMode('week')
    },
    'week from 2027-08-29, day 3',
  ],
  [
    'from another month to the week',
    calendar => {
      // The week is that of 1 December, a Wednesday, and not that of the 24th.
      showDecember(calendar)
      calendar.setViewMode('week')
    },
    'week from 2027-11-28, day 3',
  ],
  [
    'from another month to the week and back',
    calendar => {
      // The week from 28 November begins in another month, so its first day would lead back to
      // November.
      showDecember(calendar)
      calendar.setViewMode('week')
      calendar.setViewMode('month')
    },
    '12/2027',
  ],
  [
    'from another month to one day',
    calendar => {
      // A range of a single day begins on the day itself and not at the start of its week.
      showDecember(calendar)
      calendar.setDaysShown(1)
      calendar.setViewMode('week')
    },
    'week from 2027-12-01, day 0',
  ],
  [
    'from another month to the agenda',
    calendar => {
      showDecember(calendar)
      calendar.setViewMode('agenda')
    },
    '30 days from 2027-12-01',
  ],
  [
    'to another zone in a month',
    calendar => {
      // A change of zone can change the date too, but the watcher ignores it, so the view stays in
      // December.
      showDecember(calendar)
      calendar.setReferenceTz('Asia/Tokyo')
    },
    '12/2027',
  ],
  [
    'from the month to the week of a day',
    calendar => {
      // Unlike goToDay, goToWeekOf changes the view itself. The first day of 2028 is a Saturday,
      // in the last column of a week that begins in 2027.
      showDecember(calendar)
      calendar.goToWeekOf(2028, 1, 1)
    },
    'week from 2027-12-26, day 6',
  ],
  [
    'from the agenda to the month',
    calendar => {
      // One page of 30 days leads from 1 September to 1 October.
      calendar.setViewMode('agenda')
      calendar.goToNextAgendaPage()
      calendar.setViewMode('month')
    },
    '10/2027',
  ],
  [
    'from the agenda to the week',
    calendar => {
      // A step back is one page, however many days are loaded: 24 December less 30 days is
      // Wednesday, 24 November. A step of 60 days would reach October.
      calendar.setViewMode('agenda')
      calendar.goToDay(2027, 12, 24)
      calendar.agendaDaysLoaded = 60
      calendar.goToPrevAgendaPage()
      calendar.setViewMode('week')
    },
    'week from 2027-11-21, day 3',
  ],
  [
    'over the end of the year',
    calendar => {
      showDecember(calendar)
      calendar.goToNextMonth()
      calendar.goToNextMonth()
      calendar.goToPrevMonth()
    },
    '1/2028',
  ],
  [
    'by three days',
    calendar => {
      // Three days begin on today, 1 September, and the step is as long as the range.
      calendar.setDaysShown(3)
      calendar.goToPrevWeek()
    },
    'week from 2027-08-29, day 0',
  ],
])('%s', (_, go, expected) => {
  const { calendar } = openCalendarAt('2027-09-01T12:00Z')
  go(calendar)
  expect(inView(calendar)).toBe(expected)
})

// A view moves on only if it showed the old day and does not show the new one. In a week that
// holds both, just the planner's day moves, and only if it was on the old day.
test.each<[string, (calendar: Calendar) => void, string]>([
  ['today', () => undefined, 'week from 2027-10-01, day 0'],
  ['tomorrow', calendar => calendar.goToNextWeek(), 'week from 2027-10-01, day 0'],
  ['yesterday', calendar => calendar.goToPrevWeek(), 'week from 2027-09-29, day 0'],
  ['this week', calendar => calendar.setDaysShown(7), 'week from 2027-09-26, day 5'],
  [
    'another day of this week',
    calendar => {
      // The test has set one day before, so the case has to bring back the week. Its Monday was
      // chosen by the user and must stay.
      calendar.setDaysShown(7)
      calendar.setPlannerDay(1)
    },
    'week from 2027-09-26, day 1',
  ],
  ['this month', calendar => calendar.setViewMode('month'), '10/2027'],
  ['another month', showDecember, '12/2027'],
  ['an agenda that holds the new day', calendar => calendar.setViewMode('agenda'), '30 days from 2027-09-30'],
  ['an agenda that ends today', showAgendaOfSeptember, '30 days from 2027-10-01'],
])('a calendar left on %s shows the right date after midnight', async (_, go, expected) => {
  const { calendar } = openCalendarAt('2027-09-30T23:59Z')
  calendar.setDaysShown(1)
  go(calendar)
  vi.advanceTimersByTime(60_000)
  await nextTick()
  expect(inView(calendar)).toBe(expected)
})

// The agenda still holds the new day and so does not move. The store has to remember that its
// first day was once today.
test('the other views open on the new day after the agenda was left open overnight', async () => {
  const { calendar } = openCalendarAt('2027-09-30T23:59Z')
  calendar.setDaysShown(1)
  calendar.setViewMode('agenda')
  vi.advanceTimersByTime(60_000)
  await nextTick()
  calendar.setViewMode('week')
  expect(inView(calendar)).toBe('week from 2027-10-01, day 0')
  // Now the user has chosen that day explicitly.
  calendar.setViewMode('agenda')
  // Going to a day clears that memory, so the same first day now counts as the user's choice.
  calendar.goToDay(2027, 9, 30)
  calendar.setViewMode('week')
  expect(inView(calendar)).toBe('week from 2027-09-30, day 0')
})

test('after a night asleep, the calendar shows the new day within seconds', () => {
  const { calendar } = openCalendarAt('2027-09-01T18:00:05Z')
  // Setting the time runs no timers, just as in a computer that sleeps. The five seconds after it
  // are all that the calendar gets to notice the new day.
  vi.setSystemTime('2027-09-02T08:00:05Z')
  vi.advanceTimersByTime(5000)
  expect([calendar.todayIndex, Math.floor(calendar.nowHour)]).toEqual([4, 8])
})

// Midnight on 1 September in Berlin is still August in New York, so a date at the start of the
// month would change its month here.
test('travelling west does not change the month in view', () => {
  const { calendar } = openCalendarAt('2027-09-01T12:00Z', { computer: 'Europe/Berlin' })
  calendar.setViewMode('month')
  expect(inView(calendar)).toBe('9/2027')
  vi.stubEnv('TZ', 'America/New_York')
  expect(inView(calendar)).toBe('9/2027')
})

test('each navigation loads the visible dates once, and nothing for hidden views', async () => {
  const { calendar, main } = await openCalendar()
  calendar.setReferenceTz('UTC')
  calendar.goToDay(2021, 6, 16)
  await calendar.init()
  await waitFor('the calendars', () => calendar.providerCalendars.length > 0)
  // Loading new dates starts with the cache, even if the next navigation overtakes it.
  const starts = (operation: 'listEvents' | 'listEventsCached') =>
    main.calendar.callsOf(operation).map(request => (request as { start: string }).start.slice(0, 10))
  const before = starts('listEventsCached').length

  // Each move has the first day of the load it must cause, or none if the visible dates stay the
  // same. The moves build on each other, so their order matters.
  const moves: readonly (readonly [() => void, string?])[] = [
    [() => calendar.goToNextWeek(), '2021-06-20'],
    [() => calendar.setWeekStart(1), '2021-06-21'],
    [() => calendar.setDaysShown(3), '2021-06-23'],
    [() => calendar.setWeekStart(0)],
    [() => calendar.setViewMode('month'), '2021-05-30'],
    [() => calendar.setDaysShown(7)],
    [() => calendar.requestEventFocus({ eventId: 'a', startTimeIso: '2021-06-02T10:00:00Z' })],
    [() => calendar.setWeekStart(1), '2021-05-31'],
    [() => calendar.setViewMode('agenda'), '2021-06-01'],
    [() => calendar.requestEventFocus({ eventId: 'a', startTimeIso: '2021-06-30T10:00:00Z' })],
    [() => calendar.requestEventFocus({ eventId: 'a', startTimeIso: '2021-07-01T10:00:00Z' }), '2021-07-01'],
    [() => calendar.setViewMode('week'), '2021-06-28'],
  ]
  for (const [move, start] of moves) {
    move()
    await nextTick()
    // A move without a date has nothing to wait for. If it loads something after all, the
    // comparison at the end finds an extra entry.
    if (start)
      await waitFor(`the load from ${start}`, () => {
        return starts('listEvents').at(-1) === start && !calendar.isLoading && !calendar.isRefreshing
      })
  }
  // The empty array drops out in flatMap, so only the expected loads remain, in their order. A
  // load that is missing, repeated or superfluous fails here.
  expect(starts('listEventsCached').slice(before)).toEqual(moves.flatMap(([, start]) => start ?? []))
})
