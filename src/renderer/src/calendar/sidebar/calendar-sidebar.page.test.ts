/*
 * Mounts the sidebar in a real browser page and checks it through roles, texts, focus and keys.
 * showSidebar fills the stores with three accounts and their calendars, replaces the bridge to the
 * main process with spies, and returns these for the assertions. A test passes its own answer to a
 * colour change when the outcome matters. The last test mounts only the small month, together with
 * a question that a click opens.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import ConfirmDialog from '#renderer/components/confirm-dialog.vue'
import ToastHost from '#renderer/components/toast-host.vue'
import { setLocale } from '#renderer/core/i18n/i18n.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarEntry, ColorWriteResult } from '#shared/types/calendar-accounts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../store/use-calendar.ts'
import CalendarSidebar from './calendar-sidebar.vue'
import MiniMonth from './mini-month.vue'

const gmail = exampleAccount('gmail', [])
/**
 * The missing scope makes the menu offer "Allow sharing" where gmail has "Share your calendar".
 */
const outlook = { ...exampleAccount('outlook', []), hasCalendarScope: false }
const imap = exampleAccount('imap', [])

/**
 * The id is also the name, so a test can find a row by the id of its calendar.
 */
const entry = (account: Account, id: string, fields: Partial<CalendarEntry> = {}): CalendarEntry => ({
  id,
  accountId: account.id,
  name: id,
  color: '#3f51b5',
  isPrimary: false,
  isOwner: true,
  isActuallyOwned: true,
  isSelected: true,
  platform: 'google',
  canInvite: true,
  canReply: true,
  ...fields,
})
/**
 * Studio is the only calendar of its account and gets no row besides the account's. Family is not
 * owned and belongs to the shared group. Club has an account of its own that is not in the roster,
 * and is expected in neither group.
 */
const CALENDARS = [
  entry(gmail, 'Work', { isPrimary: true }),
  entry(gmail, 'Site'),
  entry(outlook, 'Studio', { isPrimary: true, platform: 'outlook' }),
  entry(gmail, 'Family', { isActuallyOwned: false, isOwner: false }),
  entry({ ...gmail, id: 'source' }, 'Club', { platform: 'ics' }),
]

const showSidebar = async (
  answerColour: () => ColorWriteResult | Promise<ColorWriteResult> = () => ({ status: 'ok' }),
) => {
  await page.viewport(700, 900)
  // Only Date is replaced, so timers and polling go on. In Auckland, 13 hours ahead on this day,
  // it is already 11:00 on April 1.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-31T22:00:00Z') })
  onTestFinished(() => void vi.useRealTimers())
  localStorage.clear()
  // The inner quotes are part of the value, which is stored as JSON.
  localStorage.setItem('vedovud.calendar.referenceTimezone', '"Pacific/Auckland"')
  localStorage.setItem('vedovud.calendar.collabOverride', '1')
  const event = vi.fn()
  const startConnect = vi.fn((): IpcResult<true> => ({ success: true, data: true }))
  // Awaiting the answer lets a test hold a change open with a promise of its own.
  const updateCalendarColor = vi.fn(async () => ({ success: true, data: await answerColour() }) as const)
  const emitted = vi.fn()
  openPageBridge({
    config: { setLocale: () => true },
    tracking: { event },
    calendar: { startConnect, updateCalendarColor },
  })
  showComponent({
    setup() {
      const accounts = [gmail, outlook, imap]
      useAccountsStore().$patch(roster => Object.assign(roster, { accounts, accountsInitialized: true }))
      // The status decides what a click on a colour does: "ok" writes it, "reconnect_required"
      // asks for permission first.
      const account = ({ id, email }: Account, status: 'ok' | 'reconnect_required') => ({
        id,
        platform: 'google' as const,
        email,
        displayName: '',
        isPrimary: false,
        calendars: [],
        colorWriteCapability: { status },
        outOfOffice: null,
      })
      useCalendar().$patch(state =>
        Object.assign(state, {
          providerCalendars: CALENDARS,
          calendarAccounts: [account(gmail, 'ok'), account(outlook, 'reconnect_required')],
        }),
      )
      return () => [
        h('div', { style: { display: 'flex', blockSize: '860px', inlineSize: '220px' } }, [
          h(CalendarSidebar, {
            schedulingOpen: false,
            onOpenSharing: emitted,
            // Both events go to one spy, and the added word tells them apart. An assertion of
            // exactly one call with an address thus also rules out that scheduling was opened.
            onOpenScheduling: () => emitted('scheduling'),
          }),
        ]),
        h(ToastHost),
      ]
    },
  })
  // The bridge gets the name first and the properties second. Only the properties are returned, in
  // the order of sending.
  const eventsNamed = (name: string) =>
    event.mock.calls.filter(([sent]) => sent === name).map(([, properties]) => properties)
  return { calendar: useCalendar(), emitted, eventsNamed, startConnect, updateCalendarColor }
}

/**
 * Names would otherwise match as substrings too.
 */
const row = (name: string) => page.getByRole('checkbox', { name, exact: true })
const rowsOf = (region: string) =>
  page
    .getByRole('region', { name: region })
    .getByRole('checkbox')
    .elements()
    .map(element => element.textContent.trim())
/**
 * The menu button is the next tab stop after the row's checkbox, so this also checks that the menu
 * can be reached by keyboard.
 */
const openMenu = async (name: string) => {
  row(name).element().focus()
  await userEvent.keyboard('{Tab}{Enter}')
}

test('accounts and calendars can be shown and hidden, each in its own group', async () => {
  const { calendar, eventsNamed } = await showSidebar()
  expect(rowsOf('Your calendars')).toEqual([gmail.email, 'Work', 'Site', outlook.email, imap.email])
  expect(rowsOf('Shared with you')).toEqual(['Family'])

  await row('Site').click()
  await expect.element(row('Site')).not.toBeChecked()
  // Family starts hidden, so the same click that hid Site shows this one, and the second event
  // reports "true".
  await row('Family').click()
  await expect.element(row('Family')).toBeChecked()
  expect(eventsNamed('calendar_subcalendar_toggled')).toEqual([
    { enabled: 'false', is_primary: 'false', platform: 'google' },
    { enabled: 'true', is_primary: 'false', platform: 'google' },
  ])

  // Hiding an account also removes the rows of its calendars, while the row of the account stays
  // so that it can be shown again.
  await row(gmail.email).click()
  await expect.poll(() => rowsOf('Your calendars')).toEqual([gmail.email, outlook.email, imap.email])
  expect([...calendar.disabledAccountIds]).toEqual([gmail.id])
})

test('a hidden calendar can be shown again even if it is the last one of its account', async () => {
  const { calendar } = await showSidebar()
  await row('Work').click()
  // Work is now hidden and the only calendar left. A lone calendar normally has no row, as with
  // Studio, but without one here the user could not bring it back.
  calendar.providerCalendars = CALENDARS.filter(({ id }) => id !== 'Site')
  await expect.element(row('Work')).not.toBeChecked()
  await row('Work').click()
  await expect.element(row('Work')).toBeChecked()
})

test('a calendar gets the colour that its provider accepted, and only one change runs at a time', async () => {
  // Stays open until both colours have been clicked, so the second click falls into the running
  // change.
  const answer = Promise.withResolvers<ColorWriteResult>()
  const { updateCalendarColor, calendar } = await showSidebar(() => answer.promise)
  await openMenu('Site')
  await page.getByRole('option', { name: 'Tomato' }).click()
  // With force, the click is sent without waiting for the option to become clickable.
  await page.getByRole('option', { name: 'Basil' }).click({ force: true })
  // Differs from the requested #d50000 in the last digit, which shows that the store takes over
  // the provider's answer and not the user's choice.
  answer.resolve({ status: 'ok', color: '#d50001' })
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(updateCalendarColor).toHaveBeenCalledExactlyOnceWith({
    accountId: gmail.id,
    calendarId: 'Site',
    color: '#d50000',
  })
  expect(calendar.calendarEntryFor(gmail.id, 'Site')?.color).toBe('#d50001')
  // The focus returns to the button that opened the menu. nth counts from zero, so this is the
  // second one with that title.
  await expect.element(page.getByTitle("Change the calendar's color").nth(1)).toHaveFocus()
})

test.for([
  ['forbidden', 'You may not change the color of this calendar.'],
  ['not_found', 'This calendar no longer exists.'],
  ['error', 'The color could not be changed. Try again.'],
] as const)('a colour refused as "%s" says why and leaves the menu open', async ([status, text]) => {
  const { eventsNamed } = await showSidebar(() => ({ status }))
  await openMenu(gmail.email)
  await page.getByRole('option', { name: 'Tomato' }).click()
  await expect.element(page.getByText(text)).toBeVisible()
  // The menu stays, so the user can pick again without reopening it.
  await expect.element(page.getByRole('option', { name: 'Tomato' })).toBeVisible()
  expect(eventsNamed('calendar_color_update_failed')).toEqual([
    { target: 'calendar', platform: 'google', reason: status },
  ])
})

test('an account without calendar permission can be reconnected to change colours or to share', async () => {
  const { emitted, eventsNamed, startConnect, updateCalendarColor } = await showSidebar()
  await openMenu(outlook.email)
  await page.getByRole('option', { name: 'Tomato' }).click()
  // Cancelling closes the question but not the menu, which is why the next click needs no
  // openMenu.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  expect(startConnect).not.toHaveBeenCalled()
  await page.getByRole('option', { name: 'Tomato' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Continue' }).click()
  // For colours only the provider is passed. The request for sharing further down also names the
  // scopes.
  expect(startConnect).toHaveBeenLastCalledWith('outlook')
  expect(updateCalendarColor).not.toHaveBeenCalled()
  expect(eventsNamed('calendar_scope_reauth_cancelled')).toHaveLength(1)

  // Applies to the next call only, which is the one from "Allow sharing".
  startConnect.mockReturnValueOnce({ success: false, error: { message: 'No connection' } })
  await page.getByRole('button', { name: 'Allow sharing' }).click()
  await expect.element(page.getByText(`${outlook.email} could not be connected. Try again.`)).toBeVisible()
  expect(startConnect).toHaveBeenLastCalledWith({
    platform: 'outlook',
    scopes: 'email,calendar',
    missingScopes: ['calendar'],
  })
  await openMenu(gmail.email)
  await page.getByRole('button', { name: 'Share your calendar' }).click()
  // The single call also shows that asking for permission on the other account did not open
  // sharing.
  expect(emitted).toHaveBeenCalledExactlyOnceWith(gmail.email)
})

test('the small month can be used by keyboard, also in right-to-left languages', async () => {
  const { calendar } = await showSidebar()
  // In the calendar's zone, it is one day later than on this computer.
  const today = page.getByRole('button', { name: 'Wednesday, April 1, 2026' })
  await expect.element(today).toHaveAttribute('aria-current', 'date')
  today.element().focus()
  // April 1 is in the first row, at index 3. The cell above would have index -4, so the focus
  // stays.
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(today).toHaveFocus()
  // Down leads from April 1 to April 8, End to Saturday the 11th, and the right arrow on to Sunday
  // the 12th in the next row.
  await userEvent.keyboard('{ArrowDown}{End}{ArrowRight}')
  await expect.element(page.getByRole('button', { name: 'Sunday, April 12, 2026' })).toHaveFocus()
  // Moving the focus does not change the week in view. Only Enter does.
  expect(calendar.visibleWeekDays[0]).toMatchObject({ month: 3, dayNum: 29 })
  await userEvent.keyboard('{Enter}')
  expect(calendar.visibleWeekDays[0]).toMatchObject({ month: 4, dayNum: 12 })

  calendar.setWeekStart(1)
  await setLocale('ar-EG')
  // The locale is shared by the whole page and would leak into the tests that follow.
  onTestFinished(async () => void (await setLocale('en-US')))
  const focused = () => document.activeElement?.textContent
  await expect.poll(focused).toBe('١٣')
  // Rows now run from right to left, so the left arrow goes a day forward, from 13 to 14. Home
  // returns to Monday the 13th, and the right arrow goes back to the 12th in the row above.
  await userEvent.keyboard('{ArrowLeft}')
  expect(focused()).toBe('١٤')
  await userEvent.keyboard('{Home}{ArrowRight}')
  expect(focused()).toBe('١٢')
})

test('a day of the next month keeps the focus when that month is shown', async () => {
  await showSidebar()
  // The April grid ends with days of May, and May 1 is at index 33. Once May is shown, the same
  // day is at index 5, so the focus has to move with the date. The locator is evaluated anew and
  // finds the new cell.
  const may = page.getByRole('button', { name: 'Friday, May 1, 2026' })
  may.element().focus()
  await userEvent.keyboard(' ')
  await expect.element(page.getByText('May 2026')).toBeVisible()
  await expect.element(may).toHaveFocus()
})

test('a question that follows a click on a day gets the focus', async () => {
  openPageBridge({})
  const isAsked = ref(false)
  const ask = (): void => {
    isAsked.value = true
  }
  const labels = { title: 'Leave?', confirmLabel: 'Leave', cancelLabel: 'Stay' }
  showComponent(() => [
    h(MiniMonth, { onSelect: ask }),
    isAsked.value && h(ConfirmDialog, { ...labels, overlay: 'fixed' }),
  ])
  // The clock is real here, so the month is unknown. Day 15 occurs once in each grid: at most 6
  // days come from the month before and at most 14 from the month after.
  await page.getByRole('button', { name: /\b15,/ }).click()
  // The month also sets the focus after a day is chosen, and must not take it back from the
  // question.
  await expect.element(page.getByRole('button', { name: 'Stay' })).toHaveFocus()
})
