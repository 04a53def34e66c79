/*
 * Drives the sections for people, previews and holidays in a browser page, mostly by keyboard.
 * showPeople mounts all three over one calendar store and a fake bridge, in which the first
 * letters of an address decide how a colleague's calendar answers. The tests then compare what is
 * shown with the overlays in the store and with the tracked events.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import type { FoundContact } from '#shared/types/contacts.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import HolidaysSection from '../holidays-section.vue'
import PeopleSection from '../people-section.vue'
import PeoplePreviews from './people-previews.vue'

const ELIF: FoundContact = { email: 'Elif@x.test', displayName: 'Elif Aydın', photoUrl: null }
/**
 * The UI has its own name for CI, which differs from the server's. XZ has none, so the name from
 * this list is shown.
 */
const COUNTRIES = [
  { countryCode: 'DE', name: 'Germany' },
  { countryCode: 'CI', name: 'Ivory Coast' },
  { countryCode: 'XZ', name: 'Atlantis' },
]
/** Why a colleague's calendar cannot be read, by the first letter of their address. */
const REFUSALS: Readonly<Record<string, string>> = {
  n: 'colleague_not_found',
  r: 'colleague_calendar_forbidden',
  w: 'something_new',
}

const showPeople = async () => {
  await page.viewport(600, 700)
  localStorage.clear()
  const event = vi.fn()
  openPageBridge({
    tracking: { event },
    mail: {
      // Matches the start of the address only, so "eli" finds Elif.
      searchContacts: ({ prefix }) => ({
        success: true,
        data: [ELIF].filter(({ email }) => email.toLowerCase().startsWith(prefix.toLowerCase())),
      }),
      searchContactsRemote: () => ({ success: true, data: [] }),
    },
    calendar: {
      async colleagueEvents({ email }) {
        // Never settles, so this colleague stays in the loading state.
        if (email.startsWith('slow')) await new Promise(() => {})
        // An address that starts with n, r or w is refused, one with b gives only busy times, and
        // others give full details.
        const code = REFUSALS[email[0] ?? '']
        if (code) return { success: false, error: { message: code, code } }
        const viewType = email.startsWith('b') ? 'free_busy' : 'full'
        return { success: true, data: { events: [], colleagueEmail: email, totalCount: 0, viewType } }
      },
      holidayCountries: () => ({ success: true, data: COUNTRIES }),
      publicHolidays: ({ countryCode }) => ({ success: true, data: { countryCode, holidays: [] } }),
    },
  })
  showComponent(() =>
    h('div', { style: { inlineSize: '220px', padding: '8px' } }, [
      h(PeoplePreviews),
      h(PeopleSection),
      h(HolidaysSection),
    ]),
  )
  const eventsNamed = (name: string) =>
    event.mock.calls.filter(([sent]) => sent === name).map(([, properties]) => properties)
  return { calendar: useCalendar(), eventsNamed }
}

const dialog = page.getByRole('dialog', { name: 'Add other people’s calendars' })
const field = dialog.getByRole('combobox')
const search = page.getByRole('combobox', { name: 'Look up a person' })
const openDialog = async () => {
  await page.getByRole('button', { name: 'Add other people’s calendars' }).click()
  await expect.element(field).toHaveFocus()
}
const chips = () =>
  dialog
    .getByRole('button', { name: 'Remove recipient' })
    .elements()
    .map(button => button.parentElement?.title)
/**
 * Returns whether the field handled the paste itself. dispatchEvent gives false when a listener
 * cancelled the event, hence the negation. A synthetic paste inserts no text of its own, so the
 * field is unchanged when the result is false.
 */
const paste = (text: string) => {
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  return !field.element().dispatchEvent(event)
}

test('people can be typed, picked and pasted, and are all added at once', async () => {
  const { calendar, eventsNamed } = await showPeople()
  await openDialog()
  // The comma and the semicolon each finish an entry. The second spelling of Ada's address adds no
  // chip, and "nobody" is still being typed.
  await userEvent.keyboard('Ada <Ada@x.test>, ADA@x.test;nobody')
  expect(chips()).toEqual(['ada@x.test'])
  await userEvent.keyboard('{Enter}')
  // Enter does not discard text that is no address.
  await expect.element(field).toHaveValue('nobody')
  await field.fill('')
  // In an empty field, Backspace removes the last chip.
  await userEvent.keyboard('{Backspace}')
  expect(chips()).toEqual([])

  await userEvent.keyboard('eli')
  await expect.element(page.getByRole('option', { name: /Elif Aydın/ })).toBeVisible()
  // The first Escape closes only the suggestions. The dialog and the typed text stay, and the next
  // letter brings the list back.
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveValue('eli')
  await userEvent.keyboard('f')
  await expect.element(page.getByRole('option', { name: /Elif Aydın/ })).toBeVisible()
  await userEvent.keyboard('{Enter}')
  expect(chips()).toEqual(['elif@x.test'])

  // A single address is left to the browser as ordinary text, so that it can still be edited.
  expect(paste('ben@x.test')).toBe(false)
  // The same holds when the paste would replace a selection.
  await userEvent.keyboard('bne@x.test{Control>}a{/Control}')
  expect(paste('ben@x.test')).toBe(false)
  await userEvent.keyboard('typed')
  // Several addresses are taken over as chips, and the unfinished "broken@" is dropped.
  expect(paste('ben@x.test\nRita <rita@x.test>\nbroken@')).toBe(true)
  await expect.element(field).toHaveValue('')
  // No separator follows, so the Add button has to take the pending text along with the chips.
  await userEvent.keyboard('walt@x.test')
  await dialog.getByRole('button', { name: 'Add', exact: true }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // Only Elif has a name, since it came with the suggestion. The name pasted with Rita's address
  // is not kept.
  expect(calendar.colleagueOverlays.map(({ email, name, preview }) => [email, name, preview])).toEqual([
    ['elif@x.test', 'Elif Aydın', false],
    ['ben@x.test', null, false],
    ['rita@x.test', null, false],
    ['walt@x.test', null, false],
  ])
  expect(eventsNamed('calendar_colleague_added')).toHaveLength(4)
  // In the order of the overlays: Elif's name, Ben's limited view, Rita's refusal, and for Walt
  // the general message, because his error code is unknown.
  for (const text of ['Elif Aydın', 'Busy times only', 'Not shared with you', 'Could not be loaded'])
    await expect.element(page.getByText(text)).toBeVisible()

  await openDialog()
  // Chips from the last time must not come back when the dialog is opened again.
  expect(chips()).toEqual([])
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.element(page.getByRole('button', { name: 'Add other people’s calendars' })).toHaveFocus()
})

test('a long list creates one chip for each person, and a long text does not block the window', async () => {
  await showPeople()
  await openDialog()
  // The remainder repeats the first 1000 people, so 5000 entries name 4000 different ones.
  const addresses = Array.from({ length: 5000 }, (_, index) => `Person${index % 4000}@x.test`)
  expect(paste(addresses.join(', '))).toBe(true)
  await expect.poll(chips).toHaveLength(4000)
  // About a million characters without a separator or an address, which are left to the browser.
  expect(paste('x'.repeat(2 ** 20))).toBe(false)
})

test("a person's calendar is previewed first, and can then be saved or removed", async () => {
  const { calendar, eventsNamed } = await showPeople()
  calendar.addColleague('ben@x.test')
  // Ben is now saved but hidden, so the look-up below has something to show again.
  calendar.toggleColleague('ben@x.test')
  const people = page.getByRole('region', { name: 'People' })
  const previews = page.getByRole('region', { name: 'Look up a person' })
  await search.click()
  // A complete address is taken as it is, whichever suggestion is highlighted.
  await userEvent.keyboard('eli')
  await expect.element(page.getByRole('option', { name: /Elif/ })).toBeVisible()
  await userEvent.keyboard('@x.test{Enter}')
  await expect.element(previews.getByText('eli@x.test')).toBeVisible()
  // Eli is already previewed, so the repeated look-up sends no event. The next entry holds two
  // addresses, and both are taken.
  await userEvent.keyboard('eli@x.test{Enter}nina@x.test ben@x.test{Enter}')
  expect(eventsNamed('calendar_colleague_previewed')).toEqual([
    { target: 'calendar', already_saved: false },
    { target: 'calendar', already_saved: false },
    { target: 'calendar', already_saved: true },
  ])
  // Looking up a saved colleague shows their existing row again and creates no preview.
  await expect.element(people.getByRole('checkbox', { name: /^ben@/ })).toBeChecked()
  await expect.element(previews.getByText('No calendar found')).toBeVisible()

  await previews.getByRole('button', { name: 'Keep in the sidebar' }).first().click()
  await expect.element(people.getByRole('checkbox', { name: 'eli@x.test' })).toBeChecked()
  // The pressed button disappears with the preview, so the focus has to go somewhere useful.
  await expect.element(search).toHaveFocus()
  // Only Nina's preview is left, as Eli's has moved to the saved people.
  await previews.getByRole('button', { name: 'Remove' }).click()
  expect(calendar.colleagueOverlays.map(({ email }) => email)).toEqual(['ben@x.test', 'eli@x.test'])

  await search.fill('slow@x.test')
  await userEvent.keyboard('{Enter}')
  await expect.element(previews.getByText('Loading…')).toBeVisible()

  await search.fill('eli')
  await expect.element(page.getByRole('option', { name: /Elif/ })).toBeVisible()
  // The first Escape closes the suggestions and keeps the text. The second one clears it.
  await userEvent.keyboard('{Escape}')
  await expect.element(search).toHaveValue('eli')
  await userEvent.keyboard('{Escape}')
  await expect.element(search).toHaveValue('')
})

test("a country's holidays can be added, recoloured, hidden and removed by keyboard", async () => {
  const { calendar, eventsNamed } = await showPeople()
  const add = page.getByRole('button', { name: 'Add the holidays of a country' })
  add.element().focus()
  await userEvent.keyboard('{Enter}')
  // Sorted by the names shown: the server's "Ivory Coast" would come after Germany.
  await expect
    .poll(() =>
      page
        .getByRole('option')
        .elements()
        .map(option => option.textContent.trim()),
    )
    .toEqual(['Atlantis', 'Côte d’Ivoire', 'Germany'])
  // Typed without the accent, which the search ignores.
  await userEvent.keyboard('cote{Enter}')
  await expect.element(add).toHaveFocus()
  const row = page.getByRole('checkbox', { name: 'Holidays in Côte d’Ivoire' })
  await expect.element(row).toBeChecked()

  // From the add button, each Tab leads to the next control of the new row: first the one that
  // hides it, then its colour, then its removal. The steps below rely on this order.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(row).not.toBeChecked()
  expect(eventsNamed('calendar_holidays_toggled')).toEqual([
    { target: 'calendar', enabled: 'false', country: 'CI' },
  ])
  await userEvent.keyboard('{Tab}{Enter}')
  await page.getByRole('option', { name: 'Basil' }).click()
  expect(calendar.holidayOverlays[0]?.color).toBe('#0b8043')
  // Closing the colour menu returns the focus to its button, from where the next Tab goes on.
  await expect.element(page.getByTitle("Change the calendar's color")).toHaveFocus()
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(row).not.toBeInTheDocument()
  // The removed row took the focused button with it, so the focus falls back to the add button.
  await expect.element(add).toHaveFocus()
})
