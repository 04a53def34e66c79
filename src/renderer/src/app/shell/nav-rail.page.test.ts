/*
 * Mounts the navigation rail in a real browser page and drives it as a user would, through roles
 * and accessible names. `openBridge` puts a bridge with chosen answers on the page and hands back
 * the calls it receives, while `showRail` mounts the component and collects what it emits. A test
 * that needs the bridge opens it before mounting the rail. Most checks compare a whole recorded
 * list, so an extra, missing or reordered call fails them too.
 */
import decodeQR from 'qr/decode.js'
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { Account } from '#shared/types/account.ts'
import type { PublicSession, UserCenterInfo } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import NavRail from './nav-rail.vue'

const ADA = { userName: 'Ada Lovelace', email: 'ada@example.com' } as PublicSession

/**
 * Takes `session` as a function, so that a test can change the answer after the rail has been
 * mounted.
 */
const openBridge = (
  session: () => PublicSession | null,
  membershipTiers: UserCenterInfo['membershipTiers'],
) => {
  const events = recordCalls<[name: string, properties: object]>()
  const opened = recordCalls<[address: string]>()
  const hub = recordCalls<[]>()
  openPageBridge({
    auth: { getSession: session },
    userCenter: { getInfo: () => ({ membershipTiers }) as UserCenterInfo, openAccountHub: hub.answer },
    tracking: { event: events.answer },
    shell: { openExternal: opened.answer },
  })
  // The bridge hangs on the global object and would otherwise still be there for the next test.
  // `void` drops the boolean that `deleteProperty` returns.
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  // These are the live lists, not copies: the tests take them out once and then poll them until a
  // call has arrived.
  return { events: events.calls, opened: opened.calls, hub: hub.calls }
}

const showRail = (inputs: Record<string, unknown> = {}) => {
  // The render function spreads this object on each run, so setting a property later, even one
  // that was not there at the start such as `modesDisabled`, renders the rail again with it.
  const props = shallowReactive({ ...inputs })
  const asked: unknown[] = []
  // Stores the label with the payload. An event without a payload leaves `undefined`, as in
  // `['sign out', undefined]`.
  const hear = (what: string) => (value?: unknown) => asked.push([what, value])
  showComponent({
    setup: () => () =>
      h('div', { style: { blockSize: '100vh', background: 'var(--color-frame)' } }, [
        h(NavRail, {
          ...props,
          'onUpdate:activeMode': hear('mode'),
          'onUpdate:activeAccountId': hear('account'),
          onSignOut: hear('sign out'),
        }),
      ]),
  })
  return { props, asked }
}

/**
 * The match has to be exact, because by default a part of the name is enough: 'Mail' would also
 * find 'All mailboxes' and 'Hide the mailboxes'.
 */
const entry = (name: string) => page.getByRole('button', { name, exact: true })

test('the rail opens the modes; without a mailbox, Mail opens the set-up and the modes of the agent are disabled', async () => {
  const { props, asked } = showRail()
  await expect.element(entry('Vedovud Agent')).toHaveAttribute('aria-current', 'page')
  await entry('Vedovud Agent').click()
  await entry('Doduz Adevu').click()
  props.modesDisabled = true
  await expect.element(entry('Vedovud Agent')).toBeDisabled()
  await expect.element(entry('Doduz Adevu')).toBeDisabled()
  await entry('Mail').click()
  props.activeMode = 'onboarding'
  await entry('Mail').click()
  await entry('Calendar').click()
  // Five clicks lead to three requests. Those on the mode that is already current, first 'Vedovud
  // Agent' and then Mail during the set-up, emit nothing.
  expect(asked).toEqual([
    ['mode', 'brain'],
    ['mode', 'onboarding'],
    ['mode', 'calendar'],
  ])
})

test('screen readers announce the dot of new mail', async () => {
  const { props } = showRail({ hasNewMail: true })
  await expect.element(entry('Mail')).toHaveAccessibleDescription('New mail')
  props.hasNewMail = false
  await expect.element(entry('Mail')).not.toHaveAccessibleDescription('New mail')
})

test('the button of the current mode has the focus after the page for invitations has closed', async () => {
  const { props } = showRail({ activeMode: 'referral' })
  await expect.element(entry('Mail')).toBeVisible()
  // Nothing is clicked here: the change of the property alone has to move the focus.
  props.activeMode = 'mail'
  await expect.element(entry('Mail')).toHaveFocus()
})

test('the account menu shows who is signed in, also when that cannot be read again', async () => {
  let session = (): PublicSession | null => ADA
  const { events, hub } = openBridge(() => session(), ['Pro', 'Team'])
  const { asked } = showRail()
  await entry('Ada Lovelace').click()
  const menu = page.getByRole('dialog', { name: 'Account' })
  await expect.element(menu.getByText('Pro + Team')).toBeVisible()
  await expect.element(menu.getByText('ada@example.com')).toBeVisible()
  await menu.getByRole('button', { name: /^Ada Lovelace/ }).click()
  await expect.poll(() => hub).toHaveLength(1)
  // The menu shows the tiers as 'Pro + Team', but the event carries them in lower case and without
  // spaces.
  expect(events).toEqual([['account_hub_opened', { source: 'nav_rail', tier: 'pro+team' }]])

  // From here on each read of the session fails. The button and the menu must still be found under
  // the name that was read before.
  session = () => {
    throw new Error('no answer')
  }
  await entry('Ada Lovelace').click()
  // What lies behind an open menu is out of reach of the mouse, and of the keyboard too.
  await userEvent.tab({ shift: true })
  // Going backwards from the freshly opened menu ends on one of its own buttons, not on an entry
  // of the rail behind it.
  await expect.element(menu.getByRole('button', { name: 'Check for updates' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(menu).not.toBeInTheDocument()
  await entry('Ada Lovelace').click()
  await menu.getByRole('button', { name: 'Sign out' }).click()
  expect(asked).toEqual([['sign out', undefined]])
  await expect.element(menu).not.toBeInTheDocument()
})

test('a user without a browser is told why the account page does not open', async () => {
  openPageBridge({
    auth: { getSession: () => ADA },
    userCenter: {
      // Without this information the menu still has to open and offer the account button.
      getInfo: () => null,
      openAccountHub: () => ({ success: false, error: { message: 'no browser' } }),
    },
  })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  const { toasts } = useAppToast()
  showRail()
  await entry('Ada Lovelace').click()
  await page
    .getByRole('dialog', { name: 'Account' })
    .getByRole('button', { name: /^Ada Lovelace/ })
    .click()
  // The message appears only after the bridge has answered, so the test polls for it.
  await expect.poll(() => toasts.value).toMatchObject([{ text: expect.stringContaining('default browser') }])
})

test('the menu lists the accounts by their own names', async () => {
  const account = (id: string, platform: string, others: object) => ({ id, platform, ...others }) as Account
  // One account for each way to a name: `displayEmail` goes before `email`, `name` serves where
  // there is no address, and the last has neither. Its profile is 'toString' because a plain
  // object inherits a property of that name, so a careless lookup would find a function instead of
  // nothing.
  const accounts = [
    account('1', 'Outlook', { email: 'post@example.com', displayEmail: ' ada@studio.example ' }),
    account('2', 'imap', { email: '', name: 'Attic', imapSmtpProfile: 'hanmail' }),
    account('3', 'imap', { email: '', imapSmtpProfile: 'toString' }),
  ]
  const { asked } = showRail({ accounts, activeAccountId: '2' })
  // No bridge is open in this test, so there is no user name and the button is called 'Account'.
  await entry('Account').click()
  const rows = page.getByRole('dialog').getByRole('listitem')
  await expect.element(rows.first()).toBeVisible()
  expect(rows.elements().map(row => row.textContent?.trim())).toEqual([
    'ada@studio.example',
    'Attic',
    'Unnamed',
  ])
  await expect.element(entry('Attic')).toHaveAttribute('aria-current', 'true')
  await entry('Hide the mailboxes').click()
  // The folded rows stay in the document. An `inert` ancestor is what takes them out of reach, so
  // the test looks for that.
  await expect.poll(() => entry('Attic').element().closest('[inert]')).not.toBeNull()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await entry('Account').click()
  // The list is still folded after the menu was closed and opened again, or this button would have
  // the other name.
  await entry('Show the mailboxes').click()
  await entry('ada@studio.example').click()
  await entry('Account').click()
  await entry('All mailboxes').click()
  // 'All mailboxes' is reported as an account that is `undefined`.
  expect(asked).toEqual([
    ['account', '1'],
    ['account', undefined],
  ])
})

/** Reads the code as a phone does: from the picture as it is drawn, on whatever lies behind it. */
const readCode = async (picture: HTMLImageElement): Promise<string> => {
  // Drawing a picture that has not been decoded yet could leave the canvas empty.
  await picture.decode()
  const size = 264
  const canvas = new OffscreenCanvas(size, size)
  const context = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D
  // The canvas starts out transparent and nothing is painted under the picture, so a code without
  // a background of its own is read without the help of a light page.
  context.drawImage(picture, 0, 0, size, size)
  const { data } = context.getImageData(0, 0, size, size)
  return decodeQR({ data, width: size, height: size })
}

test('phones read the codes of the mobile app, and a click opens its page in the browser', async () => {
  const { events, opened } = openBridge(() => ADA, [])
  showRail()
  await entry('Get the mobile app').click()
  await expect.element(page.getByRole('link', { name: 'Android' })).toBeVisible()
  // The pictures come in document order and `Promise.all` keeps it, so `codes[0]` belongs to iOS
  // and `codes[1]` to Android.
  const codes = await Promise.all([...document.querySelectorAll('img')].map(readCode))
  expect(codes.map(code => new URL(code).searchParams.get('adj_adgroup'))).toEqual(['ios', 'android'])
  await page.getByRole('link', { name: 'Android' }).click()
  await expect.poll(() => opened).toHaveLength(1)
  // The click opens the same address as the code, with one more parameter: a page for this
  // computer, whose own address is percent-encoded.
  expect(opened[0]?.[0].startsWith(`${codes[1]}&adj_redirect_macos=https%3A%2F%2F`)).toBe(true)
  expect(events).toEqual([
    ['nav_app_download_opened', { source: 'nav_rail' }],
    ['nav_app_download_store_clicked', { platform: 'android' }],
  ])
})
