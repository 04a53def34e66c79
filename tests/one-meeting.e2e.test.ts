// A meeting on its way from the calendar to a guest's mailbox and back. Its time must be the same everywhere.

import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { composeDeliveredMail, parseReceivedMail } from '#dev/sample/raw-message.ts'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { deliver, startDelivery } from '#local-backend/mail/sending/delivery.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { SchedulingEventTypeInput } from '#shared/types/scheduling.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { dataOf } from './support/data-of.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * Tokyo is 13 or 14 hours ahead of New York, so a time that is written in the computer's zone by
 * mistake shows a different hour.
 */
const [NEW_YORK, TOKYO] = ['America/New_York', 'Asia/Tokyo'] as const
const CHANGE_EVENT = 'PUT /api/ai-calendar/events/{id}'
/** The columns of a week that begins on Monday. */
const [SATURDAY, SUNDAY] = [5, 6]

/** Finds a Sunday on which New York changes its clocks, whose whole week is still to come. */
const findSunday = (): Temporal.PlainDate => {
  // New York changes its clocks on a Sunday. Since that Sunday is at least 8 days away, the Monday
  // of its week, 6 days earlier, is at least 2 days away.
  const change = Temporal.Now.zonedDateTimeISO(NEW_YORK).add({ days: 8 }).getTimeZoneTransition('next')
  if (!change) throw new Error(`The clocks of ${NEW_YORK} change no more`)
  return change.toPlainDate()
}

/** Opens a New York calendar on a computer in Tokyo. Mail from the calendars to the guest arrives on Dovecot. */
const openScreen = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 }, { TZ: TOKYO })
  const { app } = screen
  const { store } = app.backend
  const guest = await screen.addDovecotAccount()
  startDelivery(store, {
    imapInbox: {
      address: guest.address,
      append: async mail =>
        void (await guest.otherClient.append('INBOX', await composeDeliveredMail(store, mail))),
    },
  })
  const page = (): Page => app.page()
  // Written before sign-in, so that the calendar finds the settings when it opens. With weekStart
  // 1 the first column is Monday, on which the indexes 5 and 6 for Saturday and Sunday depend. The
  // zones are passed as an argument because the function runs in the page and cannot see the
  // constants of the test.
  await page().evaluate(
    ([referenceTimezone, acknowledgedTimezone]) => {
      const settings = { referenceTimezone, acknowledgedTimezone, weekStart: 1 }
      for (const [name, value] of Object.entries(settings))
        localStorage.setItem(`vedovud.calendar.${name}`, JSON.stringify(value))
    },
    [NEW_YORK, TOKYO],
  )

  const button = (name: string) => page().getByRole('button', { name, exact: true })
  const columns = () => page().locator('.day-column')
  // hasText accepts a part of the text, so "Walk" also finds "Walk: Ximena".
  const chip = (title: string) => columns().locator('[data-event-id]', { hasText: title })
  const invitation = () => screen.readingPane().getByTestId('mail-invite-card')
  /** Asks the server now, because the application does so only every 30 s. */
  const fetchMail = () =>
    dataOf(
      page().evaluate(inbox => vedovudBridge.mail.updateFolder(inbox), {
        accountId: guest.accountId,
        folderId: 'INBOX',
      }),
    )
  return {
    ...screen,
    store,
    guest,
    page,
    button,
    chip,
    invitation,
    // Finds the event only in the column of that day, counted from 0, so it also proves on which
    // day the event is drawn.
    chipOn: (day: number, title: string) => columns().nth(day).locator('[data-event-id]', { hasText: title }),

    /** Opens the week of an event, as a click on a reminder does. */
    async openWeekOf(title: string, start: Temporal.Instant): Promise<void> {
      await button('Calendar').click()
      await columns().first().waitFor()
      // Reaches the calendar's Pinia store through the mounted Vue application. Pinia holds a
      // store only once it has been used, so the calendar is opened first.
      const calendar =
        "document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s.get('calendar')"
      const focus = { eventId: '', startTimeIso: start.toString(), title }
      await page().evaluate(`${calendar}.requestEventFocus(${JSON.stringify(focus)})`)
      // Waits until the calendar has finished scrolling.
      await expect
        .poll(async () => {
          const boxes = [await chip(title).boundingBox(), await page().locator('.week-scroll').boundingBox()]
          // Compares the vertical middle of the event with that of the scrolling area. If neither
          // has a box, the defaults 0 and 99 are 99 apart, so the polling goes on. It ends below 2
          // pixels; drag measures the columns on screen and needs them at rest.
          const [middle = 0, wanted = 99] = boxes.flatMap(box => (box ? [box.y + box.height / 2] : []))
          return Math.abs(middle - wanted)
        })
        .toBeLessThan(2)
    },

    // Uses the first two points of the way as start and end. Both are measured before the mouse
    // moves.
    async drag(...way: readonly [day: number, hour: number][]): Promise<void> {
      const points = way.map(async ([day, hour]) => {
        const column = await columns().nth(day).boundingBox()
        if (!column) throw new Error('The day is not on screen')
        // The height of a column stands for 24 hours: in a column of 960 pixels, hour 9.1 lies 364
        // pixels below its top.
        return [column.x + 20, column.y + (hour * column.height) / 24] as const
      })
      const [[fromX, fromY] = [0, 0], [toX, toY] = [0, 0]] = await Promise.all(points)
      const { mouse } = page()
      await mouse.move(fromX, fromY)
      await mouse.down()
      // Sends the movement in four steps, so that the page sees the pointer on its way and not
      // just at its end.
      await mouse.move(toX, toY, { steps: 4 })
      await mouse.up()
    },

    async readDetails(title: string): Promise<string> {
      // A click needs exactly one match in Playwright, so this also fails if the week shows two
      // events with this title.
      await chip(title).click()
      const text = await page().getByTestId('event-details').innerText()
      await page().keyboard.press('Escape')
      return text
    },

    /** Opens an invitation, which may still be on its way to the guest. */
    async openInvitation(subject: string): Promise<void> {
      await button('Mail').click()
      await screen.folder('Inbox', guest.address).click()
      const isListed = async () => (await screen.line(subject).count()) > 0
      // Gives true once the line is there. Otherwise it fetches mail and gives undefined, on which
      // waitFor asks again.
      await waitFor(`"${subject}"`, async () => (await isListed()) || void (await fetchMail()))
      await screen.line(subject).first().click()
      // The heading is compared exactly, so that "Changed invitation: Tasting" cannot pass for
      // "Invitation: Tasting".
      await screen.readingPane().getByRole('heading', { name: subject, exact: true }).waitFor()
    },
  }
}

test('a meeting has the same time in the grid, the details and the invitation, also after a late move and without the backend', async () => {
  const screen = await openScreen()
  const { app, store, guest, page, button, chip, chipOn, drag, invitation } = screen
  const { openInvitation, openWeekOf, readDetails } = screen
  const calendar = await openCalendar(store)
  const sunday = findSunday()
  // Counts back from the Sunday: column 6 is the Sunday itself, 5 the day before it, and 4 the
  // Friday.
  const dateOf = (day: number): Temporal.PlainDate => sunday.subtract({ days: SUNDAY - day })
  const at = (day: number, plainTime: string) =>
    dateOf(day).toZonedDateTime({ timeZone: NEW_YORK, plainTime })
  // An event from 11 to 12 on Saturday, to which openWeekOf can scroll. It leaves the hour from 9
  // to 10 free for the meeting that is drawn later.
  const market = at(SATURDAY, '11:00').toInstant()
  calendar.createEvent({
    platform: 'google',
    title: 'Market',
    start_time: `${market}`,
    end_time: `${market.add({ hours: 1 })}`,
    timezone: NEW_YORK,
  })
  /** Returns the expected texts, such as "Sun, Mar 14, 2027" and "9:00 AM – 10:00 AM EDT". */
  const wordsFor = (day: number) => {
    const parts = { weekday: 'short', month: 'short', day: 'numeric', year: 'numeric' } as const
    // The last word is the short name of the zone. It is taken on the day itself, because the
    // clocks change in the night before Sunday: in spring Saturday gives EST and Sunday EDT.
    const zone = at(day, '09:00').toLocaleString('en-US', { timeZoneName: 'short' }).split(' ').at(-1)
    return { date: dateOf(day).toLocaleString('en-US', parts), hours: `9:00 AM – 10:00 AM ${zone}` }
  }
  const expectInCalendar = async (day: number): Promise<void> => {
    const { date, hours } = wordsFor(day)
    expect(await chipOn(day, 'Tasting').locator('time').innerText()).toBe('9 AM')
    expect(await readDetails('Tasting')).toContain(`${date} ${hours}`)
  }
  // On the computer's own clock the meeting begins at 11:00 PM under EST and at 10:00 PM under
  // EDT, so these words appear only if the card uses New York time.
  const expectInvitation = async (day: number): Promise<void> => {
    const { date, hours } = wordsFor(day)
    await invitation().getByText(hours).waitFor()
    expect(await invitation().locator('time').getAttribute('title')).toBe(`${date}, ${hours}`)
  }

  await screen.signIn()
  await openWeekOf('Market', market)
  // Draws from 9:06 to 9:54. The checks expect 9:00 to 10:00, so the calendar has to widen this to
  // the full hour.
  await drag([SATURDAY, 9.1], [SATURDAY, 9.9])
  await page().getByRole('textbox', { name: 'Title' }).fill('Tasting')
  await page().getByRole('combobox', { name: 'Add guests' }).fill(guest.address)
  await page().keyboard.press('Enter')
  await button('Create event').click()
  await expectInCalendar(SATURDAY)

  await openInvitation('Invitation: Tasting')
  await expectInvitation(SATURDAY)
  await invitation().getByRole('button', { name: 'Accept', exact: true }).click()
  const reply = await waitFor('the reply', () => guest.smtp.mails[0])
  // The test itself carries the reply from the guest's SMTP server to the calendar's side. The
  // "Accepted 1" that is expected further down depends on it.
  await deliver(store, await parseReceivedMail(store, reply), reply.recipients)

  await button('Calendar').click()
  await chipOn(SATURDAY, 'Tasting').waitFor()
  const { faults, requests } = app.backend
  const answer = Promise.withResolvers<void>()
  // Holds the answer back, so that the next checks see what the calendar shows before the backend
  // has confirmed the move.
  faults.plan(CHANGE_EVENT, { heldUntil: answer.promise })
  // Grips the event in its middle and keeps the height, so the day changes and the hour does not.
  // From 9 AM to 9 AM across this night are 23 hours in spring and 25 in autumn. A move by 24
  // hours would show 10 AM or 8 AM.
  await drag([SATURDAY, 9.5], [SUNDAY, 9.5])
  await waitFor('the change on its way', () => requests.to(CHANGE_EVENT).length > 0)
  await expectInCalendar(SUNDAY)
  answer.resolve()
  await openInvitation('Changed invitation: Tasting')
  await expectInvitation(SUNDAY)
  // One invitation and one change make 2 messages, so the move was not announced twice.
  expect(await guest.otherClient.status('INBOX', { messages: true })).toMatchObject({ messages: 2 })

  const link: SchedulingEventTypeInput = {
    name: 'Walk',
    minNoticeHours: 0,
    schedulingWindowType: 'indefinite',
  }
  const created = await dataOf(
    page().evaluate(asked => vedovudBridge.calendar.createSchedulingEventType(asked), link),
  )
  const { links } = await dataOf(page().evaluate(() => vedovudBridge.calendar.schedulingLinkInfo()))
  const address = `${links.find(({ eventTypeId }) => eventTypeId === created.id)?.publicUrl}`
  // Asks from outside the application, as a visitor would, beginning with the Friday. The calendar
  // still shows this week, and the booking has to fall into it to be found there.
  const slots = await (await fetch(`${address}?from=${dateOf(SATURDAY - 1)}`)).text()
  // Takes the first start that the page offers in a link, up to the closing quote. Without a free
  // time it is empty.
  const start = /\?start=([^"]+)"/.exec(slots)?.[1] ?? ''
  // The visitor books with the guest's address, so that the cancellation arrives in the mailbox
  // that the test can read.
  const body = new URLSearchParams({ name: 'Ximena', email: guest.address, start })
  expect((await fetch(address, { method: 'POST', body })).status).toBe(200)
  // The calendar, the list of bookings and the cancellation are all compared with this one New
  // York time, although the computer runs on Tokyo time.
  const hour = new Date(start).toLocaleTimeString('en-US', { timeZone: NEW_YORK, timeStyle: 'short' })
  await button('Calendar').click()
  expect(await readDetails('Walk: Ximena')).toContain(hour)
  // The guest accepted before the move, and the answer is still counted after it.
  expect(await readDetails('Tasting')).toContain('Accepted 1')
  await button('Booking pages').click()
  await page()
    .getByRole('tab', { name: /Bookings/ })
    .click()
  const booking = page().getByRole('listitem').filter({ hasText: 'Walk' })
  expect(await booking.innerText()).toContain(hour)
  const cancel = booking.getByRole('button', { name: 'Cancel the booking' })
  await cancel.click()
  await booking.getByRole('textbox').waitFor()
  // The first click opened a text box, and this second one on the same button carries out the
  // cancellation. The wait between them keeps the second click from coming too early.
  await cancel.click()
  await button('Back to the calendar').click()
  await chip('Walk').waitFor({ state: 'detached' })
  await openInvitation('Cancelled: Walk: Ximena')
  await invitation().getByText('This meeting is cancelled.').waitFor()
  expect(await invitation().innerText()).toContain(hour)

  await app.process().quit()
  // From here on no backend answers, so what the last checks find must have been kept on the
  // device.
  await app.backend.close()
  await app.startAgain()
  await openWeekOf('Market', market)
  await expectInCalendar(SUNDAY)
  // Follows the check of the other event, which shows that the week is drawn, because count does
  // not wait.
  expect(await chip('Walk').count()).toBe(0)
  await openInvitation('Changed invitation: Tasting')
  await expectInvitation(SUNDAY)
}, 300_000)
