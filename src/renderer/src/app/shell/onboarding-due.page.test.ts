/*
 * Runs the shell over a bridge that each test answers itself, to check where a signed-in user
 * lands: in the mail, on the page for a first account, or in the mode last used. Account lists
 * reach the shell as pushes. Most screens are a single line of text, so the visible text tells
 * which mode is active.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, ref } from 'vue'
import { requestWorkspace } from '#renderer/core/shell-requests.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { PublicSession } from '#shared/types/session.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MainShell from './main-shell.vue'
import type { Screens } from './screens.ts'

/**
 * Exact, because a looser match for 'Mail' would also find 'Gmail'.
 */
const entry = (name: string) => page.getByRole('button', { name, exact: true })
const screen = (text: string) => async () => ({ default: { render: () => text } })
const settings = async () => ({ default: { inheritAttrs: false, render: () => null } })

test('only an empty list from the server opens the page for the first account, and connecting one opens the mail', async () => {
  const { push } = openPageBridge({
    auth: {
      getSession: () => ({ dorovId: 'new', userName: 'Ada', email: 'ada@mail.test' }) as PublicSession,
    },
    mail: { listAccounts: () => ({ success: false, error: { message: 'Down' } }) },
  })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  const screens: Screens = {
    mail: screen('The inbox'),
    onboarding: screen('Connect a mailbox'),
    catch: screen('The agent helps'),
    settings,
  }
  showComponent(MainShell, { screens })
  const offer = page.getByText('Connect a mailbox')
  await expect.element(page.getByText('The inbox')).toBeVisible()
  // Without a source this empty list is not confirmed, just like the failed load before it.
  // Leaving Mail and coming back gives the shell a chance to redirect, which it must not take.
  push('mail', 'onAccountsUpdated', { accounts: [] })
  await entry('Calendar').click()
  await entry('Mail').click()
  await expect.element(offer).not.toBeInTheDocument()

  push('mail', 'onAccountsUpdated', { accounts: [], source: 'server' })
  await expect.element(offer).toBeVisible()
  await expect.element(entry('Doduz Adevu')).toBeDisabled()
  // The calendar and `catch` can be used without an account, so neither visit is redirected. Going
  // to Mail is, and brings the offer back.
  await entry('Calendar').click()
  await expect.element(offer).not.toBeInTheDocument()
  requestWorkspace('catch')
  await expect.element(page.getByText('The agent helps')).toBeVisible()
  await entry('Mail').click()
  await expect.element(offer).toBeVisible()

  // The first account ends the need for the page, and the shell moves to the mail without a click.
  push('mail', 'onAccountsUpdated', { accounts: [exampleAccount('gmail', [])], source: 'server' })
  await expect.element(page.getByText('The inbox')).toBeVisible()
  await expect.element(offer).not.toBeInTheDocument()
})

test('a double click opens one page in the browser, and the user is told when none can be opened', async () => {
  const asked: string[] = []
  let isOffline = false
  const { push } = openPageBridge({
    auth: { getSession: () => ({ dorovId: 'new', userName: 'Ada', email: '' }) as PublicSession },
    mail: {
      addAccount: provider => {
        // Noted before the outcome is decided, so that failed attempts are listed too.
        asked.push(provider)
        return isOffline ? { success: false, error: { message: 'Down' } } : { success: true, data: true }
      },
    },
  })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  // The real page is loaded here, because the test clicks its provider buttons.
  const onboarding = () => import('#renderer/onboarding/connect-mailbox.vue')
  showComponent(MainShell, { screens: { mail: screen('The inbox'), onboarding, settings } })
  push('mail', 'onAccountsUpdated', { accounts: [], source: 'server' })
  // The second click comes while the first is still opening its page and is ignored, which leaves
  // one 'google' in `asked`.
  await entry('Gmail').dblClick()
  isOffline = true
  // The guard compares providers, so Outlook gets through even if the opening of Google's page has
  // not ended.
  await entry('Outlook').click()
  const toastTexts = () => useAppToast().toasts.value.map(({ text }) => text)
  await expect.poll(toastTexts).toEqual([expect.stringMatching(/could not be started/)])
  expect(asked).toEqual(['google', 'outlook'])
})

test('the window opens in the mode that this user last used', async () => {
  // Read anew on each `getSession` call, so changing it decides who the next shell belongs to.
  let dorovId = 'ada'
  const { push } = openPageBridge({
    auth: { getSession: () => ({ dorovId, userName: dorovId, email: 'ada@mail.test' }) as PublicSession },
  })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  const screens: Screens = { mail: screen('The inbox'), settings }
  // Serves as the key of the shell: raising it unmounts the old one and mounts a new one, as if
  // the window were opened again.
  const visit = ref(0)
  showComponent({ setup: () => () => h(MainShell, { key: visit.value, screens }) })
  const signInAs = async (userId: string) => {
    // Has to change before the remount, because the new shell asks for the session.
    dorovId = userId
    push('auth', 'onLoggedOut', { reason: 'user_initiated' })
    visit.value++
    // The user name equals the id, so a button with that name shows that the new session has
    // arrived.
    await expect.element(entry(userId)).toBeVisible()
  }
  await expect.element(entry('ada')).toBeVisible()
  await entry('Calendar').click()
  await signInAs('bo')
  // The calendar that ada left open must not carry over to bo.
  await expect.element(entry('Mail')).toHaveAttribute('aria-current', 'page')
  await signInAs('ada')
  await expect.element(entry('Calendar')).toHaveAttribute('aria-current', 'page')
})
