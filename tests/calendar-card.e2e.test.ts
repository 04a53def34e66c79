/*
 * Creates an event through the card, then changes it behind the window's back and watches the open
 * card react. The calendar object works on the same store as the backend, so its updates and its
 * deletion reach the window as changes made elsewhere. The order matters: first a change while the
 * card is untouched, then one that meets the user's own words, and last the deletion.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

test('an event is created with a guest, and its open card notices what others do to it', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5, isLifelike: true })
  const { app } = screen
  const calendar = await openCalendar(app.backend.store)
  const page = app.page()
  // Shows some days from today on, because a new event begins at the next full hour, which can be tomorrow.
  await page.evaluate(() => localStorage.setItem('vedovud.calendar.daysShown', '3'))
  await screen.signIn()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const title = page.getByRole('textbox', { name: 'Title' })

  await button('Calendar').click()
  await button('New event').click()
  await title.fill('Soup for everybody')
  await page.getByRole('combobox', { name: 'Add guests' }).fill('grace')
  await page.getByRole('option', { name: /Grace Adeyemi/ }).click()
  // The chosen calendar is hidden at first.
  await page.getByRole('dialog').getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('menuitemradio', { name: 'Family' }).click()
  await button('Create event').click()
  const chip = page.locator('.day-column [data-event-id]', { hasText: 'Soup for everybody' })
  // Reading the attribute waits for the chip, so the event is on screen before its id is used for
  // the changes below.
  const eventId = `${await chip.getAttribute('data-event-id')}`
  const rename = (to: string) =>
    calendar.updateEvent(eventId, { platform: 'google', edit_scope: 'single' }, { title: to })
  const guests = calendar.calendars.get(eventId).guests.map(({ address }) => address)
  expect(guests).toEqual(['grace.adeyemi@haldenbridge.example'])
  await chip.dblclick()
  rename('Soup and bread')
  // Nothing has been typed since the card was opened, so the new title simply appears in the
  // field.
  await expect.poll(() => title.inputValue()).toBe('Soup and bread')
  await title.fill('Mine')
  rename('Soup and cake')
  // Now the field holds “Mine”, so the other title is offered behind a button and replaces the
  // user's words only when that is pressed.
  await button('Show the newest version').click()
  expect(await title.inputValue()).toBe('Soup and cake')
  calendar.deleteEvent(eventId, 'google', 'single')
  await page.getByText('This event can no longer be found. It may have been deleted.').waitFor()
})
