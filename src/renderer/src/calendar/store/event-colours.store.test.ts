/*
 * Checks how a colour change spreads over a repeating event: which occurrences take it, which keep
 * their own colour and which requests are sent. `openSeries` fills a test calendar with a series
 * of four and adds helpers that paint an occurrence by its position and read back colour ids and
 * edit scopes. The tests refuse the request for the series, the one for the single occurrence, or
 * both, to reach the partial and failed outcomes.
 */
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { openWeek } from '#tests/support/store/open-calendar.ts'

const FAILURE = { success: false, error: { message: 'HTTP 500', status: 500 } }
const [BANANA, BASIL, TOMATO] = [
  { colorId: '5', hex: '#f6bf26' },
  { colorId: '10', hex: '#0b8043' },
  { colorId: '11', hex: '#d50000' },
] as const

/** An event that repeats from Monday on. */
const openSeries = async (frequency: 'daily' | 'weekly' = 'daily') => {
  const opened = await openWeek({
    title: 'Tea',
    startTime: '2027-03-08T10:00:00Z',
    endTime: '2027-03-08T11:00:00Z',
    recurrence: { frequency, interval: 1, count: 4 },
  })
  const { calendar, main } = opened
  // Looks the event up again at each call, so that a change starts from the row as shown now and
  // not from an earlier copy.
  const occurrence = (index: number): CalendarEvent => {
    const found = calendar.visibleEvents[index]
    if (!found) throw new Error('The occurrence is not on screen')
    return found
  }
  return {
    ...opened,
    occurrence,
    colours: () => calendar.visibleEvents.map(event => event.providerEventColorId ?? ''),
    paint: (index: number, colour: Readonly<{ colorId: string; hex: string }>) =>
      calendar.setEventColor({ event: occurrence(index), ...colour }),
    refuseSeries: () =>
      main.calendar.intercept('updateEvent', async (answer, change) =>
        (change as { editScope?: string }).editScope === 'all' ? FAILURE : answer(),
      ),
    // 'all' stands for a request for the series, undefined for one about a single occurrence,
    // which is written without a scope.
    scopes: () =>
      main.calendar.callsOf('updateEvent').map(change => (change as { editScope?: string }).editScope),
  }
}

test('a new colour for a series does not change occurrences with their own colour', async () => {
  const { calendar, colours, paint, refuseSeries, scopes } = await openSeries()
  const acceptSeries = refuseSeries()
  expect([await paint(1, TOMATO), colours()]).toEqual(['series_fallback', ['', '11', '', '']])
  acceptSeries()
  const before = scopes().length

  // A second request is sent only if the clicked colour differs from the prevailing one. In the
  // third step the clicked occurrence has '11' and its siblings '10', so both requests go out. In
  // the last, all four have '5', yet occurrence 1 keeps it because it was written on its own.
  for (const [index, colour, expected, written] of [
    [0, BANANA, ['5', '11', '5', '5'], ['all']],
    // No list has shown the last colour yet.
    [2, BASIL, ['10', '11', '10', '10'], ['all']],
    // The clicked occurrence has its own colour, and is changed too.
    [1, BANANA, ['5', '5', '5', '5'], ['all', undefined]],
    [3, { colorId: '', hex: '' }, ['', '5', '', ''], ['all']],
  ] as const) {
    const sent = scopes().length
    expect([await paint(index, colour), colours(), scopes().slice(sent)]).toEqual(['ok', expected, written])
  }
  // The refused request for the series, and the fallback for the single occurrence.
  expect(before).toBe(2)
  await calendar.refresh()
  await calendar.refresh()
  expect(colours()).toEqual(['', '5', '', ''])
})

test('colours of occurrences that are not on screen are read from the device', async () => {
  const { calendar, main, occurrence, colours, paint, scopes } = await openSeries('weekly')
  // A week shows one occurrence of this series. Visiting two later weeks leaves siblings in the
  // device's cache before the view returns to the first.
  for (const firstDay of ['2027-03-14', '2027-03-21', '2027-03-07']) {
    calendar.rangeFirstDay = firstDay
    await nextTick()
    await calendar.refresh()
  }
  main.calendar.intercept('updateEvent', (answer, change) =>
    (change as { editScope?: string }).editScope === 'all' ? answer() : FAILURE,
  )
  const event = { ...occurrence(0), providerEventColorId: TOMATO.colorId }
  // The cached siblings have no colour, so '11' counts as the occurrence's own and needs a second
  // request, which fails. Without siblings, '11' itself would prevail, and the outcome would be
  // 'ok' after one request.
  expect(await calendar.setEventColor({ event, ...BANANA })).toBe('clicked_failed')
  expect(scopes()).toEqual(['all', undefined])

  main.calendar.intercept('updateEvent', async () => FAILURE)
  await calendar.refresh()
  const before = colours()
  expect([await paint(0, BASIL), colours()]).toEqual(['failed', before])
  expect(await calendar.setEventColor({ event: { ...event, source: 'caldav' }, ...BASIL })).toBe('failed')
})

test('an occurrence can be moved again after its series has changed', async () => {
  const { calendar, occurrence, paint } = await openSeries()
  // Both moves stay on the same Monday, so the moved occurrence remains the first on screen.
  const moveTo = (startTime: string, endTime: string) =>
    calendar.rescheduleEvent({ event: occurrence(0), startTime, endTime })
  expect(await moveTo('2027-03-08T12:00:00Z', '2027-03-08T13:00:00Z')).toBe('ok')
  expect(await paint(1, BANANA)).toBe('ok')
  await calendar.refresh()
  expect(occurrence(0)).toMatchObject({ startTime: '2027-03-08T12:00:00.000Z', providerEventColorId: '5' })
  await calendar.refresh()
  expect(occurrence(0).providerEventColorId).toBe('5')
  expect(await moveTo('2027-03-08T14:00:00Z', '2027-03-08T15:00:00Z')).toBe('ok')
})
