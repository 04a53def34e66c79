/*
 * Runs the real root component and router in a browser, with the main process replaced by a bridge
 * whose auth answers each test can override. A test acts through the page or pushes an event as
 * the main process would, then checks route, screen or stored values. Answers are functions that
 * often read a local variable, so a test changes the state of the main process by assigning to it.
 * Such an assignment has to come before the event that makes the app ask again.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createMemoryHistory } from 'vue-router'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { showToast } from '#renderer/core/toasts.ts'
import {
  LOGIN_SUCCESS,
  type LoginEntryMode,
  type LoginRequest,
  type LoginResult,
  type PublicSession,
} from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AppRoot from '../app-root.vue'
import { createAppRouter } from '../router.ts'

/**
 * The default stands second here but is expected first in the list of servers, so drawing them in
 * the order of the answer would fail.
 */
const ENDPOINTS = [
  { id: 'enterprise', name: 'Viriroro Enterprise', isDefault: false },
  { id: 'default', name: 'Viriroro', isDefault: true },
]

const ADA: PublicSession = {
  dorovId: 'u1',
  email: 'ada@example.com',
  userName: 'Ada',
  loginAt: 0,
  gkVedovudSignatureInject: false,
  gkAiInboxScheduleSend: false,
  gkLiveRoom: false,
}

/** Replaces the whole mail program behind the login. */
const inbox = { path: '/inbox', name: 'inbox', meta: { requiresAuth: true } }

type AuthAnswers = NonNullable<Parameters<typeof openPageBridge>[0]['auth']>

/**
 * Opens the bridge first, because the login screen subscribes to it during setup, and finishes the
 * navigation before mounting, because the screen reads its notice from the query on mount.
 */
const openLogin = async (answers: AuthAnswers = {}, address = '/login') => {
  const bridge = openPageBridge({
    auth: {
      // With a session the screen would leave for the inbox as soon as it is mounted.
      getSession: () => null,
      getLoginEndpoints: () => ({ success: true, data: { endpoints: ENDPOINTS, currentId: 'default' } }),
      getLoginEntryMode: () => ({ success: true, data: 'legacy' }),
      consumeLogoutReason: () => null,
      ...answers,
    },
    config: { getSnoozeEffective: () => true },
  })
  const router = createAppRouter(createMemoryHistory())
  // A route added under an existing name replaces it. The meta has to be repeated, since the
  // guards look at requiresAuth.
  router.addRoute({ ...inbox, component: { render: () => 'The inbox' } })
  await router.push(address)
  showComponent(AppRoot, {}, router)
  return { ...bridge, router }
}

/**
 * Without an exact match, "Sign in" would also find "More ways to sign in".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a user who signs in again still has their colleagues in the calendar, and another user has none of them', async () => {
  let session: PublicSession | null = null
  const { push, router } = await openLogin({ getSession: () => session })
  const signIn = async (user: PublicSession) => {
    // Set before the event: the route guard asks for the session again and would send a user
    // without one back to the login.
    session = user
    push('auth', 'onLoginStatus', { key: LOGIN_SUCCESS })
    await expect.poll(() => router.currentRoute.value.name).toBe('inbox')
  }
  /** As after a start without a keychain, or when the session has ended meanwhile. */
  const restart = async () => {
    session = null
    await router.push('/login')
    // The next status event is heard only once the login screen is mounted.
    await expect.element(page.getByRole('heading', { level: 1 })).toBeVisible()
  }
  const colleagues = () => localStorage.getItem('vedovud.calendar.colleagues')
  const addColleague = () =>
    localStorage.setItem('vedovud.calendar.colleagues', '[{"email":"ben@post.example"}]')
  localStorage.setItem('vedovud.calendar.workHours', '{"start":7,"end":15}')

  await signIn(ADA)
  addColleague()
  await restart()
  await signIn(ADA)
  expect(colleagues()).toContain('ben@post.example')
  await restart()
  await signIn({ ...ADA, dorovId: 'u2' })
  // Needs no poll, as the guard updates the stored user before the inbox becomes the current
  // route.
  expect(colleagues()).toBeNull()

  addColleague()
  // A session that ended by itself keeps the colleagues, since the same user may return; only a
  // deliberate sign-out removes them. The working hours outlast both, and the change of user too.
  push('auth', 'onLoggedOut', { reason: 'session_invalid' })
  expect(colleagues()).toContain('ben@post.example')
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  expect(colleagues()).toBeNull()
  expect(localStorage.getItem('vedovud.calendar.workHours')).not.toBeNull()
})

test('each sign-in button starts the sign-in with its provider, and stays disabled until that has ended', async () => {
  const requests: (LoginRequest | undefined)[] = []
  // Holds the resolver of the latest sign-in, which stays pending, and its button disabled, until
  // a cancel calls it.
  let end: (result: LoginResult) => void = () => {}
  let hasRefusedToCancel = false
  await openLogin({
    login: request => {
      requests.push(request)
      return new Promise(resolve => {
        end = resolve
      })
    },
    cancelLogin: () => {
      // The first cancel is refused and leaves the sign-in pending. Every later one ends it as
      // cancelled before answering. So Google takes two presses of Cancel, Apple and the third
      // button one each.
      if (hasRefusedToCancel) end({ success: false, cancelled: true })
      const answer = hasRefusedToCancel
        ? ({ success: true, data: true } as const)
        : ({ success: false, error: { message: 'busy' } } as const)
      hasRefusedToCancel = true
      return answer
    },
  })
  for (const name of ['Continue with Google', 'Continue with Apple', 'More ways to sign in']) {
    await button(name).click()
    await expect.element(button(name)).toBeDisabled()
    await expect.element(button('Cancel')).toHaveFocus()
    // Goes to whatever has the focus, so this cancels only because Cancel received it.
    await userEvent.keyboard('{Enter}')
    // The very first press did not get through.
    if (requests.length === 1) await button('Cancel').click()
    await expect.element(button(name)).toBeEnabled()
    await expect.element(button(name)).toHaveFocus()
  }
  expect(requests).toEqual([{ provider: 'google' }, { provider: 'apple' }, { provider: 'azure' }])
})

test('offers the current ways to sign in once there is a network', async () => {
  let mode: LoginEntryMode = 'legacy'
  await openLogin({ getLoginEntryMode: () => ({ success: true, data: mode }) })
  // Waits until the first answer is drawn. If the mode changed earlier, that answer could already
  // be the new one, and the event would prove nothing.
  await expect.element(button('Continue with Google')).toBeVisible()
  mode = 'select'
  dispatchEvent(new Event('online'))
  await expect.element(button('Sign in')).toBeVisible()
})

test('a company address needs a dot, and is sent without surrounding blanks', async () => {
  const login = vi.fn<(request?: LoginRequest) => { success: boolean }>(() => ({ success: false }))
  await openLogin({ login, getLoginEntryMode: () => ({ success: true, data: 'sso' }) })
  const field = page.getByRole('textbox', { name: 'Company email' })
  // In turn: empty, no @, no dot, nothing between @ and dot, a blank inside, and two @.
  for (const wrong of ['', 'ada', 'ada@company', 'ada@.com', 'ada b@company.com', 'ada@b@company.com']) {
    await field.fill(wrong)
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByText('Enter your full company email address.')).toBeVisible()
  }
  expect(login).not.toHaveBeenCalled()
  await field.fill(' ada@company.com ')
  await button('Continue').click()
  await expect.poll(() => login.mock.calls).toEqual([[{ provider: 'sso', email: 'ada@company.com' }]])
})

test('the screen shows the progress of the sign-in, in a translated text if there is one', async () => {
  const { push } = await openLogin({}, '/login?reason=session_invalid&next=/inbox')
  const line = page.getByRole('status')
  await expect.element(line).toHaveTextContent('Your sign-in has expired. Sign in again.')
  // The three outcomes in order: a translation with its parameter filled in, the fallback for a
  // key without translation, and the bare key when there is no fallback either.
  const events = [
    [
      { key: 'auth.errorCode', params: { status: '503' } },
      'The server reports an error (503). Try again later.',
    ],
    [{ key: 'auth.notWritten', fallback: 'Something new' }, 'Something new'],
    [{ key: 'auth.notWritten' }, 'auth.notWritten'],
  ] as const
  for (const [event, text] of events) {
    push('auth', 'onLoginStatus', event)
    await expect.element(line).toHaveTextContent(text)
  }
})

test('a sign-in leads to the requested page, and a sign-out removes the user’s notices', async () => {
  let session: PublicSession | null = null
  const { push, router } = await openLogin(
    { getSession: () => session },
    '/login?reason=session_invalid&next=/inbox?folder=sent',
  )
  // A reload does not show the notice again.
  await expect.poll(() => router.currentRoute.value.fullPath).toBe('/login?next=/inbox?folder=sent')
  session = ADA
  push('auth', 'onLoginStatus', { key: LOGIN_SUCCESS })
  await expect.poll(() => router.currentRoute.value.fullPath).toBe('/inbox?folder=sent')
  // The router starts this read after the navigation and does not wait for it.
  await expect.poll(() => appPreferences.snoozeEffective).toBe(true)

  // Otherwise the login screen would find the session and go straight back to the inbox.
  session = null
  const notice = page.getByText('Salaries.pdf could not be opened')
  showToast({ tone: 'error', text: 'Salaries.pdf could not be opened' })
  await expect.element(notice).toBeVisible()
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  await expect.poll(() => router.currentRoute.value.fullPath).toBe('/login')
  await expect.element(notice).not.toBeInTheDocument()
})

test('the user picks the server with the keyboard, unless the main process refuses', async () => {
  const asked: string[] = []
  let current = 'default'
  await openLogin({
    setLoginEndpoint: async id => {
      asked.push(id)
      // The browser takes the focus from a disabled control when it draws.
      await new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn)))
      // Only the second request changes the current server, and with it the entry mode from
      // "select" to "sso".
      if (asked.length === 1) return { success: false, error: 'already_logged_in' }
      current = id
      return { success: true }
    },
    getLoginEntryMode: () => ({ success: true, data: current === 'default' ? 'select' : 'sso' }),
  })
  const pickNext = async () => {
    await page.getByRole('button', { name: 'Server: Viriroro' }).click()
    const labels = page.getByRole('option').elements()
    expect(labels.map(label => label.getAttribute('data-value'))).toEqual(['default', 'enterprise'])
    await userEvent.keyboard('{ArrowDown}{Enter}')
  }
  await pickNext()
  await expect.element(page.getByRole('status')).toHaveTextContent('Sign-in did not work: already_logged_in')
  // A choice made while the first is still being handled would be ignored, so the second waits for
  // this.
  await expect.element(button('Sign in')).toBeEnabled()
  await pickNext()
  await expect.element(page.getByRole('textbox', { name: 'Company email' })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Server: Viriroro Enterprise' })).toHaveFocus()
  expect(asked).toEqual(['enterprise', 'enterprise'])
})

test('Tab closes the list of servers and continues from its button', async () => {
  await openLogin()
  await button('Server: Viriroro').click()
  await expect.element(page.getByRole('listbox', { name: 'Server' })).toHaveFocus()
  await userEvent.tab()
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
  // The focus moves on from the server button, not from the end of the page, to the next control.
  await expect.element(button('Continue with Google')).toHaveFocus()
})
