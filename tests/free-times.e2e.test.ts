/*
 * Checks that a meeting can be moved in the free times panel on the next two days on which the
 * clocks of New York change, while the app itself runs with the time zone of Tokyo. On both days
 * it stores a busy hour and a meeting, opens the meeting by a link, drags its band to the busy
 * hour and then to a free one, and saves. The result is read from the backend's calendar, so the
 * check covers the way from the pointer to the stored local time.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { openLink } from './support/desktop/user-desktop.ts'

const ZONE = 'America/New_York'
const FREE_BUSY = 'POST /api/ai-calendar/attendees/free-busy'
/** The hours that the card shows at first. */
const SHOWN = { from: 8, to: 19 }

test('on the days when the clocks change, a meeting can be dragged to a time at which its guest is free', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 }, { TZ: 'Asia/Tokyo' })
  const { app } = screen
  const page = app.page()
  const calendar = await openCalendar(app.backend.store)
  // The hour goes into the text without padding, so it must lie between 10 and 22: 9 would give
  // T9:00:00, which is no valid time. The given fields come last and replace the empty title.
  const create = (platform: string, day: Temporal.PlainDate, hour: number, fields: object): string =>
    calendar.createEvent({
      platform,
      timezone: ZONE,
      start_time: `${day}T${hour}:00:00`,
      end_time: `${day}T${hour + 1}:00:00`,
      title: '',
      ...fields,
    }).event_id
  const panel = page.getByRole('region', { name: 'Free times' })
  const band = panel.getByTestId('availability-band')
  const dragTo = async (hour: number): Promise<void> => {
    // Waits until the band no longer moves, because the card above it is still loading.
    await band.hover()
    const axis = await panel.getByTestId('availability-axis').boundingBox()
    const from = await band.boundingBox()
    if (!axis || !from) throw new Error('There is no band')
    const y = from.y + 10
    await page.mouse.move(from.x + from.width / 2, y)
    await page.mouse.down()
    // Aims at the middle of the hour, because the band is held at its centre. For 10 o'clock that
    // is (10.5 - 8) / 11, or about 23 % of the axis.
    const to = axis.x + ((hour + 0.5 - SHOWN.from) / (SHOWN.to - SHOWN.from)) * axis.width
    await page.mouse.move(to, y, { steps: 4 })
    await page.mouse.up()
  }
  await page.evaluate(zone => {
    localStorage.setItem('vedovud.calendar.referenceTimezone', JSON.stringify(zone))
    localStorage.setItem('vedovud.calendar.acknowledgedTimezone', JSON.stringify('Asia/Tokyo'))
  }, ZONE)
  await screen.signIn()

  let next = Temporal.Now.zonedDateTimeISO(ZONE)
  for (const title of ['Review of the first plan', 'Review of the second plan']) {
    // The second pass starts from the change that the first one found, so the two days cover one
    // change in each direction.
    const change = next.getTimeZoneTransition('next')
    if (!change) throw new Error(`The clocks of ${ZONE} change no more`)
    next = change
    const day = change.toPlainDate()
    // Makes the guest busy from 10 to 11, because the guest's address below belongs to the owner
    // of this mailbox.
    create('outlook', day, 10, { title: 'Taken' })
    const eventId = create('google', day, 14, { title, attendees: [screen.outlook.owner.address] })
    const words = new URLSearchParams({
      page: 'calendar_event',
      event_id: eventId,
      calendar_provider: 'google',
      occurred_at: day.toZonedDateTime({ timeZone: ZONE, plainTime: '14:00' }).toInstant().toString(),
    })
    await openLink(app, `vedovud://open_local_page?${words}`)
    await page.locator('.day-column [data-event-id]', { hasText: title }).first().dblclick()
    await panel.getByText('Everybody is free from 14:00 to 15:00.').waitFor()
    await dragTo(10)
    await panel.getByText('Busy from 10:00 to 11:00: You, Mara Ellison').waitFor()
    await dragTo(11)
    await panel.getByText('Everybody is free from 11:00 to 12:00.').waitFor()
    await page.getByRole('button', { name: 'Save', exact: true }).click()
    await panel.waitFor({ state: 'detached' })
    const { start, timeZone } = calendar.calendars.get(eventId)
    expect([start.slice(0, 16), timeZone]).toEqual([`${day}T11:00`, ZONE])
  }
  // Two meetings with three hours each that need an answer: 14, 10 and 11. Requests sent while the
  // band is still moving would raise the number.
  expect(app.backend.requests.to(FREE_BUSY).length).toBe(2 * 3)
})
