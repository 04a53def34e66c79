import { nextTick } from 'vue'
import { expect, test } from 'vitest'
import { openCalendar } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const WEEKS = ['2027-03-07', '2027-03-14', '2027-03-21', '2027-03-28', '2027-04-04'] as const
const FAILURE = { success: false, error: { message: 'HTTP 500', status: 500 } }

/** One event in each of the weeks, named by its first day. */
const openWeeks = async () => {
  const opened = await openCalendar()
  const { calendar, create, main } = opened
  for (const title of WEEKS)
    await create({ title, startTime: `${title}T10:00:00Z`, endTime: `${title}T11:00:00Z` })
  calendar.referenceTz = 'UTC'
  calendar.rangeFirstDay = WEEKS[0]
  await nextTick()
  const goTo = async (firstDay: string) => {
    calendar.rangeFirstDay = firstDay
    await nextTick()
  }
  return {
    ...opened,
    goTo,
    titles: () => calendar.visibleEvents.map(({ title }) => title),
    flags: () => [calendar.isLoading, calendar.isRefreshing, calendar.errorMessage],
    /** The last request for events so far. */
    asked: () => main.calendar.callsOf('listEvents').at(-1),
  }
}

test('a week that was seen before shows at once, and of many steps the last one holds', async () => {
  const { calendar, main, goTo, titles, flags, asked } = await openWeeks()
  await goTo(WEEKS[1])
  expect([main.calendar.callsOf('listEvents'), flags()]).toEqual([[], [false, false, null]])
  await calendar.init()
  expect([titles(), flags()]).toEqual([[WEEKS[1]], [false, false, null]])
  await waitFor('the calendars', () => calendar.providerCalendars.length > 0)
  await calendar.refresh()
  const ids = calendar.providerCalendars.map(({ id }) => id)
  expect(asked()).toMatchObject({
    start: '2027-03-14T00:00:00.000Z',
    end: '2027-03-20T23:59:59.999Z',
    timezone: 'UTC',
    calendarIds: ids,
    calendarScopes: calendar.providerCalendars.map(({ accountId, id }) => ({ accountId, calendarId: id })),
  })

  const held = main.calendar.holdNext('listEvents')
  await goTo(WEEKS[2])
  expect(flags()).toEqual([false, false, null])
  await held.answered
  expect([titles(), flags()]).toEqual([[WEEKS[1]], [true, false, null]])
  held.release()
  await waitFor('the new week', () => titles()[0] === WEEKS[2])

  const again = main.calendar.holdNext('listEvents')
  await goTo(WEEKS[1])
  await again.answered
  expect([titles(), flags()]).toEqual([[WEEKS[1]], [false, true, null]])
  again.release()
  await waitFor('the answer', () => !calendar.isRefreshing)

  const answers: (() => void)[] = []
  main.calendar.intercept('listEvents', async answer => {
    const result = await answer()
    await new Promise<void>(resolve => answers.push(resolve))
    return result
  })
  for (const [steps, firstDay] of WEEKS.entries()) {
    await goTo(firstDay)
    await waitFor('the request', () => answers.length > steps)
  }
  for (const answer of answers.toReversed()) {
    answer()
    await nextTick()
  }
  await waitFor('the last week', () => !calendar.isLoading && !calendar.isRefreshing)
  expect([titles(), flags()]).toEqual([[WEEKS[4]], [false, false, null]])
})
