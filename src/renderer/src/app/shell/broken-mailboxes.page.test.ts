/*
 * Checks how the frame reports accounts that have stopped working, and how a new sign-in starts
 * from there. `openFrame` answers the frame's calls through a page bridge and mounts it; the tests
 * then push events as the main process would, and read the banner on the page and the toasts from
 * `useAppToast`. The bridge has to be open before the frame is mounted, because the frame takes
 * its session and accounts from it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { defineComponent, h, nextTick } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { Account } from '#shared/types/account.ts'
import type { PublicSession } from '#shared/types/session.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MainShell from './main-shell.vue'
import type { Screens } from './screens.ts'

const GMAIL = exampleAccount('gmail', [])
const IMAP = exampleAccount('imap', [])
const broken = (account: Account): Account => ({ ...account, needsReauth: true })

/** Shows which page of the settings was requested, and for whose password. */
const Settings = defineComponent({
  props: ['open', 'activeTab', 'reconnectAccount'],
  emits: ['close'],
  setup: (props, { emit }) => {
    const describe = () => `${props.activeTab} ${props.reconnectAccount?.email ?? ''}`.trim()
    return () => props.open && h('button', { role: 'dialog', onClick: () => emit('close') }, describe())
  },
})

/**
 * `addAccount` stands for the start of a sign-in; by default its calls are merely recorded.
 */
const openFrame = (accounts: readonly Account[], addAccount = recordCalls<[string, object?]>().answer) => {
  const events: (readonly [name: string, reason: unknown])[] = []
  const { push } = openPageBridge({
    auth: {
      getSession: () => ({ dorovId: 'ada', userName: 'Ada', email: 'ada@mail.test' }) as PublicSession,
    },
    mail: {
      listAccounts: () => ({ success: true, data: accounts }),
      clearAuthFailures: recordCalls<[string]>().answer,
      addAccount,
    },
    tracking: {
      event(name, properties) {
        // Keeps the events of reconnecting alone, each with its reason, which is undefined if the
        // event has none.
        if (name.startsWith('mail_reconnect')) events.push([name, properties?.reason])
        return { success: true, data: true }
      },
    },
  })
  // The bridge is a global, so it would otherwise still be there for the next test.
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  const screens: Screens = {
    mail: async () => ({ default: { render: () => 'Mail' } }),
    settings: async () => ({ default: Settings }),
  }
  showComponent(MainShell, { screens })
  return {
    events,
    push,
    setAccounts: (...next: Account[]) => push('mail', 'onAccountsUpdated', { accounts: next }),
  }
}
/**
 * An entry is undefined for a toast without a button, so `[undefined]` means one such toast and
 * `[]` means no toast.
 */
const toastLabels = () => useAppToast().toasts.value.map(({ action }) => action?.label)
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a toast reports only new problems, and disappears with the banner once all accounts work', async () => {
  const { setAccounts } = openFrame([broken(GMAIL), IMAP])
  await expect.element(button('Sign in again')).toBeVisible()
  // This account was already broken at the start, so the banner is enough.
  expect(toastLabels()).toEqual([])

  setAccounts(broken(GMAIL), broken(IMAP))
  await expect.element(page.getByText('2 mailboxes are no longer connected')).toBeVisible()
  // Only the unread count differs here. The same two problems arrive again, and there must still
  // be a single toast.
  setAccounts(broken(GMAIL), { ...broken(IMAP), unreadCount: 3 })
  await expect.poll(toastLabels).toEqual(['Review'])
  setAccounts(GMAIL, IMAP)
  await expect.poll(toastLabels).toEqual([])
  await expect.element(page.getByText(/no longer connected/)).not.toBeInTheDocument()

  // The account has worked in between, so its second failure counts as new.
  setAccounts(GMAIL, broken(IMAP))
  await expect.poll(toastLabels).toEqual(['Review'])
  await button('Review').click()
  await expect.element(page.getByRole('dialog')).toHaveTextContent('accounts imap@mail.test')
})

test('an account whose server has had no valid certificate for minutes is reported like one that needs a new sign-in', async () => {
  const { push } = openFrame([GMAIL, IMAP])
  // A `since` of 0 lies decades back, so this problem is older than any waiting time.
  const outage = {
    accountId: IMAP.id,
    provider: 'imap',
    state: 'degraded',
    since: 0,
    lastOkAt: null,
  } as const
  const told = page.getByText(
    /No new mail arrives for .*imap@mail.test.*: the mail server has no valid certificate/,
  )
  await expect.element(page.getByText('Mail', { exact: true })).toBeVisible()
  push('mail', 'onProviderHealthChanged', { degraded: [{ ...outage, reason: 'provider_outage' }] })
  const untrusted = { ...outage, reason: 'invalid_certificate' }
  // The other account has the same problem, but only from this moment on. The banner must
  // therefore speak of one mailbox, not of two.
  const sinceJustNow = { ...untrusted, accountId: GMAIL.id, since: Date.now() }
  push('mail', 'onProviderHealthChanged', { degraded: [sinceJustNow, untrusted] })
  await expect.element(told.first()).toBeVisible()
  await expect.element(page.getByText('A mailbox is no longer connected')).toBeVisible()
  await expect.poll(toastLabels).toEqual(['Review'])
  push('mail', 'onProviderHealthChanged', { degraded: [] })
  await expect.poll(toastLabels).toEqual([])
  await expect.element(told).not.toBeInTheDocument()
})

test.each(['asleep', 'without a network'])(
  'an invalid certificate from before the computer was %s is not reported at once, and a reported one stays',
  async pause => {
    // Timeouts stay real, because the polling assertions need them to go on.
    vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
    onTestFinished(() => void vi.useRealTimers())
    const { push } = openFrame([IMAP])
    await expect.element(page.getByText('Mail', { exact: true })).toBeVisible()
    const outage = { accountId: IMAP.id, provider: 'imap', state: 'degraded', lastOkAt: null } as const
    push('mail', 'onProviderHealthChanged', {
      degraded: [{ ...outage, reason: 'invalid_certificate', since: Date.now() }],
    })
    // Moves the clock and runs the intervals that fall due, then lets Vue react before the toasts
    // are read.
    const pass = async (minutes: number) => {
      vi.advanceTimersByTime(minutes * 60_000)
      await nextTick()
      return toastLabels()
    }
    expect(await pass(2)).toEqual([])
    // Setting the time runs no interval, just as nothing runs while a computer sleeps.
    if (pause === 'asleep') vi.setSystemTime(Date.now() + 8 * 3_600_000)
    else {
      // Here the intervals do run, but twenty minutes without a network must not count as minutes
      // of a bad certificate.
      const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
      expect(await pass(20)).toEqual([])
      onLine.mockRestore()
    }
    // The count starts again after the pause. The 2 minutes before it and these 4 make 6 and yet
    // report nothing, while 4 + 2 minutes without a break do.
    expect(await pass(4)).toEqual([])
    expect(await pass(2)).toEqual(['Review'])
    // A second sleep, now after the report, must not take the banner away.
    vi.setSystemTime(Date.now() + 8 * 3_600_000)
    await pass(1)
    expect(page.getByText('A mailbox is no longer connected').elements()).toHaveLength(1)
  },
)

test('a link signs in to the account that it names, and any other link leads to the list of accounts', async () => {
  const added = recordCalls<[string, object?]>()
  const { events, push } = openFrame([GMAIL, IMAP], added.answer)
  const dialog = page.getByRole('dialog')
  // Each link fails for another reason: a blank address, a platform that is not known here, and a
  // known one for which no account has this address.
  for (const [email, platform, reason] of [
    [' ', 'gmail', 'missing_email'],
    ['gmail@mail.test', 'yahoo', 'invalid_platform'],
    ['gmail@mail.test', 'outlook', 'account_not_found'],
  ] as const) {
    push('inbox', 'onAction', { kind: 'reconnectAccount', email, platform })
    await expect.poll(() => dialog.element().textContent).toBe('accounts')
    // `splice` also empties the record, so each round sees its own event alone.
    expect(events.splice(0)).toEqual([['mail_reconnect_deep_link_fallback', reason]])
    await dialog.click()
  }
  // The second link arrives while the first sign-in is still starting, so it is skipped and
  // `addAccount` is called once. The capitals show that the case of an address does not matter.
  for (let link = 0; link < 2; link++)
    push('inbox', 'onAction', { kind: 'reconnectAccount', email: 'GMAIL@mail.test', platform: 'gmail' })
  await expect
    .poll(() => events.map(([name]) => name))
    .toEqual(['mail_reconnect_launch_started', 'mail_reconnect_skipped', 'mail_reconnect_launch_succeeded'])
  expect(added.calls).toEqual([['google', { reconnectAccountId: GMAIL.id }]])
})

test('a sign-in that cannot be opened says so until the account works again', async () => {
  const { setAccounts } = openFrame([broken(GMAIL)], (() => ({
    success: false,
    error: { message: 'Down', code: 'reconnect-unsupported' },
  })) as never)
  // Collects the ids of all toasts seen so far. The second failure has to bring a toast with a new
  // id, even though just one toast remains in the end.
  const toastIds = new Set<string>()
  for (let attempt = 1; attempt <= 2; attempt++) {
    await button('Sign in again').click()
    await expect
      .poll(() => {
        for (const { id } of useAppToast().toasts.value) toastIds.add(id)
        return toastIds.size
      })
      .toBe(attempt)
    // The next click would be lost while the button is still disabled.
    await expect.element(button('Sign in again')).toBeEnabled()
  }
  expect(useAppToast().toasts.value).toMatchObject([{ tone: 'error', duration: 0 }])
  setAccounts(GMAIL)
  await expect.poll(toastLabels).toEqual([])

  setAccounts(broken(GMAIL))
  await expect.poll(toastLabels).toEqual(['Sign in again'])
})

test('an account that an administrator has blocked is reported without an offer to sign in', async () => {
  const { push } = openFrame([GMAIL])
  await expect.element(page.getByText('Mail', { exact: true })).toBeVisible()
  const notice = { accountId: GMAIL.id, email: GMAIL.email, lastErrorAt: 0, reason: '' }
  push('mail', 'onOpsReauthNeeded', { ...notice, blockReason: 'needs_reauth' })
  // Of the two notices for one account, only the block by the administrator may show as a toast.
  push('mail', 'onOpsReauthNeeded', { ...notice, blockReason: 'tenant_resource_disabled' })
  await expect
    .poll(() => useAppToast().toasts.value)
    .toMatchObject([{ duration: 0, subtext: expect.stringMatching(/administrator.*gmail@mail\.test/) }])
  expect(toastLabels()).toEqual([undefined])
})
