/*
 * Plans a meeting on the next day on which New York's clocks change, where errors in zone
 * arithmetic show most easily. Expected positions are computed with Temporal and compared with the
 * planner's cells, the marker beside the hours and the event that reaches the backend. The second
 * half moves the running page to Berlin and checks when the calendar offers to follow. The zones
 * are pinned before the sign-in and a link opens the right day, so all later steps look at that
 * date.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { openLink } from './support/desktop/user-desktop.ts'

const [NEW_YORK, TOKYO, KOLKATA] = ['America/New_York', 'Asia/Tokyo', 'Asia/Kolkata'] as const

test("on the day of a clock change a meeting is planned across time zones, and the calendar follows the computer's zone", async () => {
  // A form of TZ that some systems use.
  const TZ = `:/usr/share/zoneinfo/${NEW_YORK}`
  const screen = await createMailScreen({ messagesPerMailbox: 5 }, { TZ })
  const { app } = screen
  const calendar = await openCalendar(app.backend.store)
  // The result is null for a zone without further transitions, hence the check below.
  const sunday = Temporal.Now.zonedDateTimeISO(NEW_YORK).getTimeZoneTransition('next')?.toPlainDate()
  if (!sunday) throw new Error(`The clocks of ${NEW_YORK} change no more`)
  // Has no offset, so it stands for a clock reading and can be compared as text later on.
  const at = (clock: string): string => `${sunday}T${clock}:00`
  // The event must exist before the link is opened, since the link names it by id.
  const { event_id } = calendar.createEvent({
    platform: 'google',
    title: 'Brunch',
    start_time: at('11:00'),
    end_time: at('12:00'),
    timezone: NEW_YORK,
  })
  await app
    .page()
    .evaluate(
      zones => localStorage.setItem('vedovud.calendar.pinnedTimezones', JSON.stringify(zones)),
      [NEW_YORK, TOKYO, KOLKATA],
    )
  await screen.signIn()
  const words = new URLSearchParams({
    page: 'calendar_event',
    event_id,
    calendar_provider: 'google',
    occurred_at: `${at('15:30')}Z`,
  })
  await openLink(app, `vedovud://open_local_page?${words}`)
  const page = app.page()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await page.locator('.day-column [data-event-id]', { hasText: 'Brunch' }).waitFor()
  await page.locator('[data-day-index="0"]').click()

  /** Returns the time in New York at which the next day begins in a zone. */
  const midnightIn = (zone: string): number => {
    // Reads the clock, not the hours elapsed, so the skipped or repeated hour does no harm.
    // Midnight in Kolkata is 18:30 UTC the day before: 14.5 under summer time in New York, 13.5
    // under winter time.
    const { hour, minute } = sunday.add({ days: 1 }).toZonedDateTime(zone).withTimeZone(NEW_YORK)
    return hour + minute / 60
  }
  const dividerOf = (zone: string) =>
    page
      .locator(`.planner [data-zone="${zone}"] .cell`)
      .evaluateAll(cells => cells.findIndex(cell => cell.classList.contains('is-divider')))
  // A cell covers a whole hour, so a midnight at 14.5 is marked at cell 15, the first that lies
  // fully in the new day. Without a divider the index is -1 and the poll goes on.
  for (const zone of [TOKYO, KOLKATA])
    await expect.poll(() => dividerOf(zone)).toBe(Math.ceil(midnightIn(zone)))
  await button('Add a time zone').click()
  await button('Beside the hours').click()
  for (const zone of [TOKYO, KOLKATA]) {
    // Turns the offset within the column into hours: 725 of 1200 pixels give 14.5. Without a
    // parent the division by 0 yields no finite number, so the check fails.
    const marker = await page.locator(`.hours [data-zone="${zone}"] .midnight`).evaluate(element => {
      const { parentElement: column } = element
      return (Number.parseFloat(element.style.insetBlockStart) * 24) / (column?.clientHeight ?? 0)
    })
    // One decimal allows a difference of less than 0.05 hours, which is three minutes.
    expect(marker).toBeCloseTo(midnightIn(zone), 1)
  }
  await button('Above the days').click()
  await page.keyboard.press('Escape')

  const { mouse } = page
  const hours = await page.locator('.planner .cells').first().boundingBox()
  if (!hours) throw new Error('The planner is not on screen')
  // Aims at the middle of one of 48 half hours, away from the edges where rounding could pick the
  // neighbour. Index 17 is the half hour from 08:30.
  const halfHour = (index: number): number => hours.x + ((index + 0.5) * hours.width) / 48
  await mouse.move(halfHour(17), hours.y + 5)
  await mouse.down()
  // Intermediate moves make this a drag; a single jump might pass over the cells between.
  await mouse.move(halfHour(20), hours.y + 5, { steps: 3 })
  await mouse.up()
  // `force` skips Playwright's checks of whether the element can be clicked, such as whether
  // something lies over it.
  await page.locator('.planned').click({ force: true })
  await page.getByPlaceholder('Add a title').fill('Call with Tokyo')
  await button('Create event').click()
  // Converts the stored start back to New York's clock. `toString` prints zero seconds too, which
  // gives the same form as `at`. The bounds are in UTC, but a morning in New York lies well within
  // them.
  const planned = () =>
    calendar
      .listEvents({ start: `${sunday}T00:00:00Z`, end: `${sunday.add({ days: 1 })}T00:00:00Z` })
      .events.filter(({ title }) => title === 'Call with Tokyo')
      .map(({ start }) =>
        Temporal.Instant.from((start as { datetime: string }).datetime)
          .toZonedDateTimeISO(NEW_YORK)
          .toPlainDateTime()
          .toString(),
      )
  await expect.poll(planned).toEqual([at('08:30')])

  const banner = page.getByText('This computer is now on Berlin time.')
  // Changes the zone of the running page, as on a journey; `TZ` applies only from the start of the
  // process.
  const travel = await page.context().newCDPSession(page)
  await travel.send('Emulation.setTimezoneOverride', { timezoneId: 'Europe/Berlin' })
  // The offer is not there at once; it is awaited only after the calendar has been left and
  // entered again.
  expect(await banner.count()).toBe(0)
  await button('Mail').click()
  await screen.lines().first().waitFor()
  await button('Calendar').click()
  await banner.waitFor()
  await button('Switch the calendar').click()
  await expect.poll(() => banner.count()).toBe(0)
  expect(await page.locator('.planner .city').allTextContents()).toEqual(
    expect.arrayContaining([expect.stringContaining('Berlin')]),
  )
  // Berlin takes the first place, which New York had, and the other pinned zones keep their order.
  expect(
    await page
      .locator('.planner [data-zone]')
      .evaluateAll(rows => rows.map(row => row.getAttribute('data-zone'))),
  ).toEqual(['Europe/Berlin', TOKYO, KOLKATA])
  // A further visit must not bring the offer back once it has been accepted.
  await button('Mail').click()
  await screen.lines().first().waitFor()
  await button('Calendar').click()
  await page.locator('.planner').waitFor()
  expect(await banner.count()).toBe(0)
})
