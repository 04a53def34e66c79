// Other people in the calendar: their days beside the user's own, and who may look into those.

import { expect, test } from 'vitest'
import { calendarRefusal } from '#local-backend/calendar/calendar-refusal.ts'
import { BEN, DANIEL, ELIF, GRACE, JONAS, PRIYA, TOM } from '#local-backend/sample/recent/people.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

const SHARES = 'GET /api/ai-calendar/sharing/permissions'
const ROLE = 'PUT /api/ai-calendar/sharing/permissions/{id}'

const openCalendar = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1, isLifelike: true })
  const { app } = screen
  await screen.signIn()
  const button = (name: string) => app.page().getByRole('button', { name, exact: true })
  await button('Calendar').click()
  // The sample plans by workdays: whatever today is, next week has all of them.
  await button('Next week').click()
  await app.page().locator('[data-event-id]').first().waitFor()
  return { ...screen, button }
}

test('five people have columns side by side, and a sixth ends that', async () => {
  const { app, button } = await openCalendar()
  // Reads the names above the columns at once, without waiting. An empty list means that people
  // are not shown side by side, so callers poll where a change is still to come.
  const heads = () => app.page().locator('.person-head > .one-line').allTextContents()
  const sideBySide = app.page().getByRole('switch', { name: 'Show colleagues side by side' })
  const search = app.page().getByRole('combobox', { name: 'Look up a person' })
  const lookUp = async (address: string) => {
    await search.fill(address)
    await search.press('Enter')
  }

  await button('Calendar preferences').click()
  await sideBySide.click()
  await app.page().keyboard.press('Escape')
  // The switch is on, but with nobody else in the calendar there is nothing to set side by side.
  expect(await heads()).toEqual([])
  await button('Add other people’s calendars').click()
  await app
    .page()
    .getByRole('combobox', { name: 'People' })
    .fill([ELIF, GRACE, JONAS].map(({ address }) => address).join())
  await button('Add').click()
  // The user counts as one of the columns' people: three colleagues make four names.
  await expect.poll(heads).toHaveLength(4)
  const columns = app.page().locator('.day-column')
  // Four people with seven days each.
  expect(await columns.count()).toBe(28)
  // Returns the titles of a person's events, which are below that person's heading.
  const titles = (person: number) =>
    columns.evaluateAll(
      (days, first) =>
        days.slice(first, first + 7).flatMap(day => day.textContent.match(/Desk time|Morning round|Busy/g)),
      7 * person,
    )
  // Person 0 is the user and the others follow in the order they were added, so 1 reads columns 7
  // to 13, which are Elif's, and 3 reads 21 to 27, which are Jonas's.
  await expect.poll(() => titles(1)).toContain('Desk time')
  await expect.poll(() => titles(3)).toContain('Busy')
  const own = await titles(0)
  expect(own).toContain('Morning round')
  // The events of a colleague must not slip into the user's own columns.
  expect(own).not.toContain('Desk time')

  await lookUp(TOM.address)
  await expect.poll(heads).toHaveLength(5)
  // Priya is the sixth with the user counted, which is one too many, and the names disappear.
  await lookUp(PRIYA.address)
  await expect.poll(heads).toEqual([])
  await button('Remove').last().click()
  // Back at five, the columns return without another press of the switch.
  await expect.poll(heads).toHaveLength(5)
  await lookUp(DANIEL.address)
  await expect.poll(heads).toEqual([])
  for (const kept of [TOM, DANIEL]) {
    // The first button is Tom's, and once he is kept it is Daniel's. Waiting for the checkbox in
    // between keeps the second press from meeting Tom's button again.
    await button('Keep in the sidebar').first().click()
    await app.page().getByRole('checkbox', { name: kept.address }).waitFor()
  }
  await button('Calendar preferences').click()
  // With six people shown, the switch cannot be used.
  await expect.poll(() => sideBySide.getAttribute('aria-disabled')).toBe('true')
  await app.page().keyboard.press('Escape')
  // Unticking hides Daniel but keeps him in the sidebar, which brings the number shown back to
  // five.
  await app.page().getByRole('checkbox', { name: DANIEL.address }).click()
  await button('Calendar preferences').click()
  await expect.poll(() => sideBySide.getAttribute('aria-disabled')).toBeNull()
  // The switch can be used again but is off, so this time the columns do not return by themselves
  // as they did after “Remove”.
  expect(await sideBySide.getAttribute('aria-checked')).toBe('false')
})

test('a calendar is shared, and the list shows what the server has accepted', async () => {
  const { app, button, gmail, outlook } = await openCalendar()
  const { faults, requests } = app.backend
  const dialog = app.page().getByRole('dialog', { name: 'Share your calendar' })
  // The checkbox carries the mailbox's address as its name, and its parent element is taken as the
  // row.
  const rowOf = ({ owner }: typeof gmail) =>
    app.page().getByRole('checkbox', { name: owner.address }).locator('..')
  const open = async (mailbox: typeof gmail) => {
    await rowOf(mailbox).hover()
    await rowOf(mailbox).getByRole('button', { name: 'Account options' }).click()
    await button('Share your calendar').click()
  }
  const access = (name: string) => dialog.getByRole('combobox', { name: `Access for ${name}` })
  const address = dialog.getByRole('textbox', { name: 'Email address' })

  await app.page().getByTitle('View').click()
  await app.page().getByRole('option', { name: 'Month', exact: true }).click()
  await open(outlook)
  await access('Everybody in your organization').waitFor()
  expect(await findAccessibilityFaults(app.page())).toEqual([])
  // Sharing with the mailbox's own address is refused, and the dialog has to say so.
  await address.fill(outlook.owner.address)
  await address.press('Enter')
  await dialog.getByText('The calendar cannot be shared with this address.').waitFor()
  await address.fill(BEN.address)
  await address.press('Enter')
  await access(BEN.address).waitFor()
  // The field is emptied once the server has accepted the address, ready for the next one.
  expect(await address.inputValue()).toBe('')
  // Refuses the next change of a role, which is the first of the two attempts below.
  faults.plan(ROLE, { answer: calendarRefusal(500, 'server_error', 'Not now').answer })
  await access(ELIF.name).selectOption('All details')
  await dialog.getByText('That did not work. Try again later.').waitFor()
  // After the refusal the choice goes back to what the server still holds, and does not keep what
  // the user picked.
  expect(await access(ELIF.name).inputValue()).toBe('write')
  await access(ELIF.name).selectOption('All details')
  // Counts both attempts, the refused one and this one. The wait makes sure that the second has
  // reached the backend before the dialog is used further.
  await expect.poll(() => requests.to(ROLE).length).toBe(2)
  await dialog.getByRole('button', { name: `Stop sharing with ${JONAS.name}` }).click()
  await access(JONAS.name).waitFor({ state: 'detached' })

  await app.page().keyboard.press('Escape')
  // Closing the dialog must put the focus back inside the row it was opened from.
  await rowOf(outlook).locator(':focus').waitFor()
  await open(outlook)
  await access(BEN.address).waitFor()
  // Opened again, the dialog shows the accepted changes: Ben is listed, Elif has moved from
  // “write” to “read”, which is the value behind “All details”, and Jonas is gone.
  expect(await access(ELIF.name).inputValue()).toBe('read')
  expect(await access(JONAS.name).count()).toBe(0)
  await app.page().keyboard.press('Escape')

  // Here the list itself is refused for want of a permission, so the dialog offers to connect the
  // mailbox again.
  faults.plan(SHARES, { answer: calendarRefusal(403, 'missing_scope', 'Not allowed').answer })
  await open(gmail)
  await dialog.getByRole('button', { name: 'Connect again' }).waitFor()
  // Withdraws the right to share directly in the page's Pinia store, while the dialog is open. The
  // dialog must then close by itself, with no key pressed.
  await app.page().evaluate(`{
    const { $pinia } = document.querySelector('#app').__vue_app__.config.globalProperties
    $pinia._s.get('calendarCollaboration').gate.shareGranted = false
  }`)
  await dialog.waitFor({ state: 'detached' })
})
