// The calendars in the sidebar: showing, hiding and sorting them, also after a kill.

import { mkdirSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { startApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'

const HANDLE = 'Drag to change the order'

// Builds up a state of shown, hidden and sorted calendars, kills the app and compares. The last
// part makes saving fail and expects the sidebar to go back to the order from before the drag.
test('calendars can be shown, hidden and sorted, and are the same after a kill', async () => {
  const { app, signIn } = await createMailScreen({ messagesPerMailbox: 1, isLifelike: true })
  await signIn()
  const button = (name: string) => app.page().getByRole('button', { name, exact: true })
  const row = (name: string) => app.page().getByRole('checkbox', { name, exact: true })
  const events = (title: string) => app.page().locator('[data-event-id]', { hasText: title })
  // The month view can draw an event as a band instead of a chip with an id, so both are counted
  // there.
  const bars = (title: string) => app.page().locator('.band, [data-event-id]', { hasText: title })
  const readOrder = () =>
    app.page().getByRole('region', { name: 'Your calendars' }).getByRole('checkbox').allTextContents()
  // The handle is a sibling of the checkbox, so it is looked up through their shared parent.
  // Dropping 4 pixels below the top edge of the target puts the moved row before it, not after it.
  const move = (moved: string, target: string) =>
    row(moved)
      .locator('..')
      .getByTitle(HANDLE)
      .dragTo(row(target), { targetPosition: { x: 60, y: 4 } })
  /** The sample plans by workdays: next week has some of every series, whatever today is. */
  const openNextWeek = async () => {
    await button('Calendar').click()
    await button('Next week').click()
  }

  const changeView = async (from: string, to: string) => {
    await button(from).click()
    await app.page().getByRole('option', { name: to, exact: true }).click()
  }

  await openNextWeek()
  await events('Morning round').first().waitFor()
  // Some piano lessons are already visible through another calendar, so showing "Family" is
  // measured as an increase over this count, not as a first appearance.
  const lessons = await events('Piano lesson').count()
  await row('Family').click()
  await expect.poll(() => events('Piano lesson').count()).toBeGreaterThan(lessons)
  await row('Mara Ellison').click()
  await expect.poll(() => events('Morning round').count()).toBe(0)
  await changeView('Week', 'Month')
  await bars('Piano lesson').first().waitFor()
  // The month must respect the choices made in the week view. The wait for a piano lesson comes
  // first, because a count of zero would also be true of a month that has not been drawn yet.
  expect(await bars('Morning round').count()).toBe(0)
  expect(await findAccessibilityFaults(app.page())).toEqual([])

  await changeView('Month', 'Week')
  const [studio = '', own = '', footbridge = '', office = ''] = await readOrder()
  await move(footbridge, own)
  await expect.poll(readOrder).toEqual(expect.arrayContaining([studio, footbridge, own, office]))
  await move(office, studio)
  await expect.poll(async () => (await readOrder())[0]).toBe(office)
  const order = await readOrder()
  // A kill gives the app no chance to save on the way out, so what is found after the restart must
  // have been written when it was changed.
  await app.process().kill()
  await app.startAgain()
  await openNextWeek()
  await expect.poll(readOrder).toEqual(order)
  // Compares positions, because the footbridge calendar was dropped before the user's own one
  // while the studio row moved around them.
  expect(order.indexOf(footbridge)).toBeLessThan(order.indexOf(own))
  expect([await row('Family').isChecked(), await row('Mara Ellison').isChecked()]).toEqual([true, false])
  await events('Piano lesson').first().waitFor()
  expect(await events('Morning round').count()).toBe(0)

  // From now on the settings cannot be saved, because a folder has the name of their temporary file.
  const obstacle = join(app.userDataFolder, 'user-config.json.async.tmp')
  // A file cannot be written to a path that is already a folder, so the save that follows the next
  // drag fails.
  mkdirSync(obstacle)
  await move(studio, office)
  await app.page().getByText('This setting could not be saved.').waitFor()
  // The order is read after the message has appeared, when the failed drag has been taken back.
  expect(await readOrder()).toEqual(order)
  rmdirSync(obstacle)
})

// Signing out leaves the app on the calendar, and the second sign-in must load the IMAP mailbox's
// calendar without a fresh click on "Calendar".
test('after signing in again to an open calendar, the calendars of an IMAP mailbox show too', async () => {
  const browser = createUserBrowser()
  const app = await startApp({
    environment: browser.environment,
    sample: { messagesPerMailbox: 1, isLifelike: true },
  })
  const button = (name: string) => app.page().getByRole('button', { name, exact: true })
  const signIn = async (): Promise<void> => {
    await button('Sign in').click()
    await browser.signIn(app, 'Mara Ellison')
  }
  const calendarOfMailbox = app.page().getByRole('checkbox', { name: 'Garden', exact: true })
  await signIn()
  await button('Calendar').click()
  await calendarOfMailbox.waitFor()
  // The button with the user's name opens the menu that holds "Sign out".
  await button('Mara Ellison').click()
  await button('Sign out').click()
  await signIn()
  await calendarOfMailbox.waitFor()
})
