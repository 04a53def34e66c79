/*
 * Goes from a calendar event to the mail it came from and to a new mail for its guest, then
 * colours and deletes an event through its context menu. Two events take part: an invitation from
 * the lifelike sample, found by its source e-mail, and “Survey”, created here for today with one
 * guest. What the menu does is checked against the backend's calendar and not just on screen.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { openLink } from './support/desktop/user-desktop.ts'

test('an event leads to its people and its e-mail, and its menu colours and deletes it', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5, isLifelike: true })
  const { app } = screen
  const calendar = await openCalendar(app.backend.store)
  // One moment serves both the date of the survey and the range of listEvents, so the two agree
  // even if midnight passes during the test.
  const [timezone, now] = [systemTimeZone(), Temporal.Now.instant()]
  const today = now.toZonedDateTimeISO(timezone).toPlainDate()
  const { event_id } = calendar.createEvent({
    platform: 'google',
    title: 'Survey',
    timezone,
    start_time: `${today}T09:00:00`,
    end_time: `${today}T10:00:00`,
    attendees: ['priya@example.com'],
  })
  // Asks the backend anew on each call, from 48 hours ago to 14 days ahead, so polling it sees the
  // changes the window has sent.
  const listEvents = () =>
    calendar.listEvents({
      start: now.subtract({ hours: 48 }).toString(),
      end: now.add({ hours: 14 * 24 }).toString(),
    }).events
  await screen.signIn()

  const goTo = (mode: string) => app.page().getByRole('button', { name: mode, exact: true }).click()
  const chip = (title: string) =>
    app.page().locator('.day-column [data-event-id]', { hasText: title }).first()
  const pick = async (title: string, item: string): Promise<void> => {
    await chip(title).click({ button: 'right' })
    await app.page().getByRole('menuitem', { name: item, exact: true }).click()
  }
  const recipient = app.page().getByRole('region', { name: 'New mail' }).getByText('priya@example.com')

  const invitation = listEvents().find(event => event.source_email_id && event.platform === 'google')
  const words = new URLSearchParams({
    page: 'calendar_event',
    event_id: `${invitation?.id}`,
    calendar_provider: 'google',
    occurred_at: `${invitation?.start_time}`,
  })
  // The invitation can lie in another week than the one shown, and the link brings its day on
  // screen before the chip is clicked.
  await openLink(app, `vedovud://open_local_page?${words}`)
  await chip(`${invitation?.title}`).click()
  await app
    .page()
    .getByRole('button', { name: `${invitation?.source_email_subject}` })
    .click()
  await screen.readingPane().getByText(`${invitation?.source_email_subject}`).first().waitFor()

  await goTo('Calendar')
  // The link has moved the calendar to the invitation's day, while the survey is today.
  await app.page().getByRole('button', { name: 'Today', exact: true }).click()
  await pick('Survey', 'Reply to all')
  await recipient.waitFor()

  await goTo('Calendar')
  await pick('Survey', 'Color')
  await app.page().getByRole('menuitemradio', { name: 'Basil' }).click()
  // The menu's name for the colour must have become the provider's id in the stored event.
  await expect
    .poll(() => listEvents().find(({ id }) => id === event_id))
    .toMatchObject({ provider_event_color_id: '10' })
  await pick('Survey', 'Delete')
  // The event has a guest, and deleting it goes through a dialog that speaks of cancelling the
  // meeting.
  await app.page().getByRole('dialog').getByRole('button', { name: 'Cancel meeting' }).click()
  await chip('Survey').waitFor({ state: 'detached' })
  // The chip may leave the screen before the server has deleted the event, so the server is polled
  // as well.
  await expect.poll(() => listEvents().some(({ id }) => id === event_id)).toBe(false)
})
