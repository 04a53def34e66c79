/*
 * Follows the agenda view from its first opening over a restart to an event found by the search.
 * One event is put into the backend's calendar before the sign-in, and the rest comes from the
 * lifelike sample. The view is chosen once, so after the restart the agenda must come back by
 * itself. The last part opens and closes details by keyboard and watches where the focus goes.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

test('the agenda lists the coming days, also as the first view after a restart, and shows an event from the search', async () => {
  const { app, signIn } = await createMailScreen({ messagesPerMailbox: 1, isLifelike: true })
  const calendar = await openCalendar(app.backend.store)
  const timezone = systemTimeZone()
  // At 120 days ahead, the event is far from the days the agenda begins with, so opening it from
  // the search has to bring a distant day into the list.
  const day = Temporal.Now.plainDateISO(timezone).add({ days: 120 })
  calendar.createEvent({
    platform: 'google',
    title: 'Lantern walk',
    timezone,
    start_time: `${day}T05:00:00`,
    end_time: `${day}T05:30:00`,
  })
  await signIn()

  const button = (name: string) => app.page().getByRole('button', { name, exact: true })
  const list = () => app.page().getByRole('list', { name: 'Events by day' })
  const entry = (title: string) => list().locator('[data-entry-key]', { hasText: title })
  const details = (title: string) => app.page().getByTestId('event-details').filter({ hasText: title })
  await button('Calendar').click()
  await app.page().getByTitle('View').click()
  await app.page().getByRole('option', { name: 'Agenda' }).click()
  await entry('Morning round').first().waitFor()
  await list().getByRole('heading', { name: 'Today' }).waitFor()
  expect(await findAccessibilityFaults(app.page())).toEqual([])

  // Killed and not quit, so the chosen view must have been stored by now and cannot wait for an
  // orderly end.
  await app.process().kill()
  await app.startAgain()
  await button('Calendar').click()
  await entry('Morning round').first().waitFor()
  await list().getByRole('heading', { name: 'Today' }).waitFor()

  // From here on only with the keyboard.
  await entry('Morning round').first().focus()
  await app.page().keyboard.press('Enter')
  await details('Morning round').waitFor()
  await app.page().keyboard.press('Escape')
  await details('Morning round').waitFor({ state: 'detached' })

  await button('Search events').click()
  // Goes to whatever has the focus, so the search must have focused its field on opening.
  await app.page().keyboard.insertText('lantern')
  await app
    .page()
    .getByRole('dialog', { name: 'Search events' })
    .getByRole('button', { name: 'Lantern walk' })
    .click()
  await details('Lantern walk').waitFor()
  await app.page().keyboard.press('Escape')
  // One element has to match both: the event's entry and the focus. Closing the details must lead
  // to the entry in the list, though they were opened from the search dialog.
  await entry('Lantern walk').and(app.page().locator(':focus')).waitFor()
})
