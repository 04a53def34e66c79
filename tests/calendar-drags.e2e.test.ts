/*
 * Drags events with the mouse in a calendar shown in Berlin time on a system set to Los Angeles,
 * and reads the outcome from the backend. All dates are counted back from the day of Berlin's next
 * clock change, so the test meets that change whenever it runs. A link opens the right week, drag
 * moves a chip by hours and days, and clockTimesOf turns the stored instants into Berlin clock
 * times.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { openLink } from './support/desktop/user-desktop.ts'

const ZONE = 'Europe/Berlin'
/**
 * Differs from ZONE on purpose: a time worked out in the system's zone by mistake would be hours
 * off.
 */
const SYSTEM_ZONE = 'America/Los_Angeles'

test('a dragged event keeps its hour over the night in which the clocks change, and a series moves as a whole', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 }, { TZ: SYSTEM_ZONE })
  const { app } = screen
  const calendar = await openCalendar(app.backend.store)
  const sunday = Temporal.Now.zonedDateTimeISO(ZONE).getTimeZoneTransition('next')?.toPlainDate()
  if (!sunday) throw new Error(`The clocks of ${ZONE} change no more`)
  const dayBefore = (days: number): string => sunday.subtract({ days }).toString()
  const create = (title: string, day: string, fields = {}): string => {
    const [start_time, end_time] = [`${day}T09:00:00`, `${day}T10:00:00`]
    const times = { start_time, end_time, timezone: ZONE }
    return calendar.createEvent({ platform: 'google', title, ...times, ...fields }).event_id
  }
  const market = create('Market', dayBefore(1))
  // Starts six days before the Sunday and runs for three days, so Monday to Wednesday.
  create('Choir', dayBefore(6), { recurrence: { frequency: 'daily', interval: 1, count: 3 } })

  await app.page().evaluate(
    zones => {
      const [referenceTimezone, acknowledgedTimezone] = zones.map(zone => JSON.stringify(zone))
      // Written before the sign-in, so the calendar finds them when it opens. With weeks that
      // begin on Monday, the Saturday of the market and the Sunday it is dragged to are side by
      // side.
      const settings = { referenceTimezone, acknowledgedTimezone, weekStart: '1' }
      for (const [name, value] of Object.entries(settings))
        localStorage.setItem(`vedovud.calendar.${name}`, `${value}`)
    },
    [ZONE, SYSTEM_ZONE],
  )
  await screen.signIn()
  const words = new URLSearchParams({
    page: 'calendar_event',
    event_id: market,
    calendar_provider: 'google',
    occurred_at: `${dayBefore(1)}T08:00:00Z`,
  })
  await openLink(app, `vedovud://open_local_page?${words}`)

  const chips = (title: string) => app.page().locator('.day-column [data-event-id]', { hasText: title })
  const drag = async (title: string, hours: number, days: number): Promise<void> => {
    // Waits until the event no longer moves.
    await chips(title).first().hover()
    const chip = await chips(title).first().boundingBox()
    const column = await app.page().locator('.day-column').first().boundingBox()
    if (!chip || !column) throw new Error(`${title} is not on screen`)
    const [x, y] = [chip.x + 20, chip.y + chip.height / 2]
    const { mouse } = app.page()
    await mouse.move(x, y)
    await mouse.down()
    // A column's height stands for 24 hours: in one of 1200 pixels, 1.5 hours are 75 pixels. The
    // days are counted in widths of the first column.
    await mouse.move(x + days * column.width, y + (hours * column.height) / 24, { steps: 4 })
    await mouse.up()
  }
  const clockTimesOf = (title: string): readonly string[] =>
    calendar
      .listEvents({ start: `${dayBefore(7)}T00:00:00Z`, end: `${sunday.add({ days: 1 })}T00:00:00Z` })
      .events.filter(event => event.title === title)
      .map(
        ({ start }) =>
          `${Temporal.Instant.from((start as { datetime: string }).datetime)
            .toZonedDateTimeISO(ZONE)
            .toPlainDateTime()}`,
      )

  await chips('Market').waitFor()
  await drag('Market', 0, 1)
  // The clock time stays at 9, though only 23 or 25 hours lie between the two. Adding a plain 24
  // hours would give 10:00 in spring and 8:00 in autumn.
  await expect.poll(() => clockTimesOf('Market')).toEqual([`${sunday}T09:00:00`])

  await drag('Choir', 1.5, 1)
  await app.page().getByRole('menuitem', { name: 'The whole series' }).click()
  // One day later and 1.5 hours down: days 6, 5 and 4 before the Sunday become 5, 4 and 3, and
  // 9:00 becomes 10:30.
  await expect.poll(() => clockTimesOf('Choir')).toEqual([5, 4, 3].map(days => `${dayBefore(days)}T10:30:00`))
  await expect.poll(() => chips('Choir').locator('time').allTextContents()).toEqual(Array(3).fill('10:30 AM'))
})
