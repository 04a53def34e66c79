/*
 * Moves an opened calendar through a week and a month in new zones: the requested start instant
 * shifts, the view's days do not.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'

test('another zone shows the same days, with the events that fall on them there', async () => {
  const { calendar, main } = await openCalendar()
  calendar.setReferenceTz('America/New_York')
  await calendar.init()
  const lastAsked = () => main.calendar.callsOf('listEvents').at(-1)
  // Midnight on 6 June in Tokyo is 15:00 UTC the day before; December's grid starts on Sunday 28
  // November.
  for (const [view, zone, start] of [
    [{ viewMode: 'week', rangeFirstDay: '2027-06-06' }, 'Asia/Tokyo', '2027-06-05T15:00:00.000Z'],
    [{ viewMode: 'month', monthFirstDay: '2027-12-01' }, 'Europe/Berlin', '2027-11-27T23:00:00.000Z'],
  ] as const) {
    Object.assign(calendar, view)
    calendar.setReferenceTz(zone)
    await waitFor('the events of the zone', () => JSON.stringify(lastAsked()).includes(zone))
    expect(lastAsked()).toMatchObject({ start, timezone: zone })
    expect(calendar).toMatchObject(view)
  }
})
