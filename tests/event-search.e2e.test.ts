/*
 * Searches for two events from the calendar's dialog while its sources of answers fall away one
 * after the other: first the server answers, then it cannot read one account, then it is closed.
 * The same two matches must remain throughout. Each stage edits the text of the search that is
 * already there, because a changed text starts the next search, so the stages depend on their
 * order.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { calendarTroubles } from '#local-backend/mail/accounts.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

const SEARCH = 'POST /api/ai-calendar/events/search'

test('an event in another year is found and opened, even if the calendar hides it, and offline too', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app, gmail } = screen
  const { requests, store } = app.backend
  const calendar = await openCalendar(store)
  const timezone = systemTimeZone()
  const today = Temporal.Now.plainDateISO(timezone)
  // Gives a Saturday 111 to 117 days ahead. On a Monday, day 1, it adds 117 days, which is 16
  // weeks and 5 days. On a Sunday, day 7, it adds 111, which is 15 weeks and 6 days.
  const saturday = today.add({ days: 118 - today.dayOfWeek })
  const create = (platform: string, title: string, day: Temporal.PlainDate, hour: string) =>
    calendar.createEvent({
      platform,
      title,
      timezone,
      start_time: `${day}T${hour}:00:00`,
      end_time: `${day}T${hour}:30:00`,
    })
  create('google', 'Lantern walk', saturday, '05')
  // Thirty days after a Saturday is a Monday, and 10:00 is within usual working hours, so unlike
  // the walk at 05:00 on Saturday this event is not one for the two switches to hide.
  create('outlook', 'Lantern repair', saturday.add({ days: 30 }), '10')
  await screen.signIn()

  const page = app.page()
  const dialog = page.getByRole('dialog', { name: 'Search events' })
  const row = (title: string) => dialog.getByRole('listitem').filter({ hasText: title })
  const details = page.getByTestId('event-details')
  const openSearch = () => page.getByRole('button', { name: 'Search events' }).click()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Calendar preferences' }).click()
  for (const name of ['Hide weekends', 'Show only the working hours'])
    await page.getByRole('switch', { name }).click()
  await page.keyboard.press('Escape')

  // Waits for the last calendar, because each new one would start another search, and so would a pause while typing.
  await page.getByRole('checkbox', { name: 'Garden', exact: true }).waitFor()
  await openSearch()
  // Enters the word in one step. Single key presses could start several searches, and exactly one
  // is expected below.
  await page.keyboard.insertText('lantern')
  // This notice shows that the server has answered, with its copy of the mailbox's calendar.
  await dialog.getByText('Some calendars were searched as they were last saved.').waitFor()
  expect(await dialog.getByRole('listitem').count()).toBe(2)
  expect(requests.to(SEARCH)).toHaveLength(1)
  await row('Lantern walk').getByRole('button').click()
  await details.filter({ hasText: 'Lantern walk' }).waitFor()
  await page.keyboard.press('Escape')

  await page.getByTitle('View').click()
  await page.getByRole('option', { name: 'Month' }).click()
  await openSearch()
  // The dialog keeps the word and its matches when it is opened again, and marks the event that
  // was opened last.
  expect(await row('Lantern walk').getByRole('button').getAttribute('aria-current')).toBe('true')
  await row('Lantern repair').getByRole('button').click()
  await details.filter({ hasText: 'Lantern repair' }).waitFor()
  await page.keyboard.press('Escape')

  // If the server cannot read an account, matches from the device stay, with a mark.
  store.of(calendarTroubles).set(gmail.accountId, 'provider_read_failed')
  await openSearch()
  // Puts the cursor behind the word, so that the space is added to it rather than replacing a
  // selection. The words searched for stay the same.
  await page.keyboard.press('End')
  await page.keyboard.type(' ')
  await dialog.getByText('Some calendars could not be searched.').waitFor()
  await expect.poll(() => dialog.getByRole('listitem').count()).toBe(2)
  expect(await row('From this device').innerText()).toContain('Lantern walk')

  // With the backend gone, the search that Backspace starts can be answered from the device alone.
  await app.backend.close()
  await page.keyboard.press('Backspace')
  await dialog.getByText(/^This device has events from/).waitFor()
  await expect.poll(() => dialog.getByRole('listitem').count()).toBe(2)
})
