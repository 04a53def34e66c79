/*
 * Mounts the banner on a bridge with chosen accounts and follows its notices through keyboard use,
 * dismissal and pushed account changes. Sign-ins stay open until a test settles them, which makes
 * the busy state observable. The bridge also records tracking calls and sign-in arguments, so a
 * test can check what was sent as well as what is shown.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { useAppToast } from '#renderer/core/toasts.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarAccount, CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../store/use-calendar.ts'
import CalendarAccountHealthBanner from './account-health-banner.vue'

const account = (name: string, fields: Partial<Account> = {}): Account => ({
  ...exampleAccount('gmail', []),
  id: `gmail-${name}`,
  email: `${name}@mail.test`,
  ...fields,
})

const showBanner = async (accounts: readonly Account[]) => {
  localStorage.clear()
  const usage = recordCalls<[name: string, properties: object]>()
  const signIns: unknown[][] = []
  // One entry for each sign-in that was started. Its length reveals a second launch, and its
  // resolver lets the test choose the outcome.
  const launches: PromiseWithResolvers<IpcResult<never>>[] = []
  const bridge = openPageBridge({
    tracking: { event: usage.answer },
    mail: {
      listAccounts: () => ({ success: true, data: accounts }),
      addAccount: (...signIn) => {
        signIns.push(signIn)
        const launch = Promise.withResolvers<IpcResult<never>>()
        launches.push(launch)
        return launch.promise
      },
    },
  })
  // Can be called again to stand for a reopened window. It leaves localStorage alone, which is
  // cleared just once above.
  const open = async () => {
    showComponent(CalendarAccountHealthBanner)
    await useAccountsStore().ensureLoaded()
  }
  await open()
  return {
    ...bridge,
    open,
    signIns,
    launches,
    // Flattens each call to its name and property values, so the order of the properties matters
    // to the expectations.
    reported: () => usage.calls.map(([name, properties]) => [name, ...Object.values(properties)]),
  }
}

/**
 * A locator searches anew whenever it is used, so this constant also finds notices that appear
 * later.
 */
const notice = page.getByRole('alert')
const button = (name: string) => page.getByRole('button', { name })

test('several mailboxes share a notice, and can be signed in one at a time by keyboard', async () => {
  const { launches, push, reported, signIns } = await showBanner([
    account('ada', { needsReauth: true }),
    account('ben', { needsReauth: true, displayEmail: 'ben@firm.test' }),
    account('eve'),
  ])
  await expect.element(notice).toMatchTextContent(/2 mailboxes need you to sign in again/)
  await expect.element(notice).toMatchTextContent(/ada@mail.test.*ben@firm.test/)
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Hide mailboxes')).toHaveAttribute('aria-expanded', 'true')
  await expect.element(page.getByRole('listitem').last()).toMatchTextContent(/ben@firm\.test/)

  // Three more stops lead to the button of the last mailbox, as the sign-in recorded for gmail-ben
  // confirms.
  for (const _ of [1, 2, 3]) await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Opening the browser…')).toHaveAttribute('aria-disabled', 'true')
  // Presses Enter on the control before the busy button and then on the busy button itself.
  // Neither may start a second sign-in. The button is marked with aria-disabled and so can still
  // take the focus.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Enter}{Tab}{Enter}')
  await expect.poll(() => launches).toHaveLength(1)
  launches[0]?.resolve({ success: false, error: { message: '', code: 'offline' } })
  // After the failure the focus must still be on the same button, so a keyboard user can try again
  // at once.
  await expect.element(button('Sign in again').last()).toHaveFocus()
  expect(useAppToast().toasts.value.map(({ text }) => text)).toEqual([
    expect.stringMatching('ben@firm.test.*could not be connected'),
  ])
  expect(signIns).toEqual([['google', { reconnectAccountId: 'gmail-ben' }]])
  // Leaves out the first two property values of each call. Two mailboxes are affected, and two
  // "shown" calls are expected.
  expect(reported().map(([name, ...values]) => [name, ...values.slice(2)])).toEqual([
    ['calendar_account_banner_shown', 'reauth', 'google'],
    ['calendar_account_banner_shown', 'reauth', 'google'],
    ['calendar_account_banner_clicked', 'reauth', 'expand', 'google'],
    ['calendar_account_banner_clicked', 'reauth', 'reconnect', 'google'],
  ])

  // With one mailbox left, the notice changes to the singular and its list disappears.
  const healed = [account('ada', { needsReauth: true }), account('ben')]
  push('mail', 'onAccountsUpdated', { accounts: healed })
  await expect.element(notice).toMatchTextContent(/A mailbox needs you to sign in again/)
  await expect.element(page.getByRole('listitem')).not.toBeInTheDocument()
})

test('a dismissed notice returns after the next sign-in, except the one about a missing permission', async () => {
  const { open, push } = await showBanner([
    account('ada', { needsReauth: true }),
    account('ben', { hasCalendarScope: false }),
  ])
  await expect.element(notice.last()).toMatchTextContent(/Allow calendar/)
  await button('Dismiss').first().click()
  // The first notice is gone and its button with it, so the focus must move to the remaining one,
  // where Enter dismisses that too.
  await expect.element(button('Dismiss')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(notice).not.toBeInTheDocument()

  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  await useAccountsStore().ensureLoaded()
  // Used without last(), the locator stands for a single alert: the notice about the permission
  // must stay away.
  await expect.element(notice).toMatchTextContent(/A mailbox needs you to sign in again/)
  await button('Dismiss').click()
  await expect.element(notice).not.toBeInTheDocument()
  // The window is opened again.
  await open()
  await expect.element(notice).toMatchTextContent(/A mailbox needs you to sign in again/)
})

test('a main calendar that can be neither listed nor read has a notice', async () => {
  await showBanner([account('ada')])
  const calendar = useCalendar()
  const mainCalendarOf = (accountId: string) =>
    ({ id: `main of ${accountId}`, accountId, isPrimary: true }) as CalendarEntry
  const ofAda = mainCalendarOf('gmail-ada')
  // Lists a different mailbox's calendar, so ada's main calendar is known from calendarAccounts
  // alone.
  calendar.providerCalendars = [mainCalendarOf('gmail-ben')]
  calendar.calendarAccounts = [{ id: ofAda.accountId, calendars: [ofAda] } as unknown as CalendarAccount]
  calendar.calendarAccountReadFailures = new Map([
    [ofAda.accountId, { reauth: false, accountWide: false, calendarIds: [ofAda.id] }],
  ])
  await expect.element(notice).toMatchTextContent(/A calendar cannot be read at the moment/)
})
