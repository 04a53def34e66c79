/*
 * Tests the screen on which a user connects a mailbox, in a real browser page. openScreen puts a
 * fake bridge in place, shows the component, and returns what the tests look at: the requests to
 * the parent, the tracked events, and a ref that changes the properties later. Both lists are
 * compared whole, so a surplus call fails a test just as a missing one does.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, ref } from 'vue'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { PublicSession } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import OnboardingMail from './connect-mailbox.vue'

const button = (name: string) => page.getByRole('button', { name, exact: true })

const openScreen = (email: string | null, hadAnyAccount: IpcResult<boolean>) => {
  const events = recordCalls<[name: string, properties: object]>()
  openPageBridge({
    auth: {
      // Null for the e-mail means that there is no session. The cast allows a session with just
      // these fields.
      getSession: () => (email ? ({ dorovId: 'ada', userName: 'Ada', email } as PublicSession) : null),
    },
    mail: { hadAnyAccount: () => hadAnyAccount },
    tracking: { event: events.answer },
  })
  // The bridge is a global, so it would otherwise still be there for the next test.
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  const asked: unknown[][] = []
  const progress = ref({})
  const inputs = {
    // Keeps all arguments, which tells a provider chosen with an address from one chosen without.
    onSelectProvider: (...args: unknown[]) => asked.push(args),
    onSelectImapSmtp: () => asked.push(['imap']),
  }
  // The render function reads `progress`, so a new object there updates the mounted component
  // instead of mounting another.
  showComponent({ setup: () => () => h(OnboardingMail, { ...inputs, ...progress.value }) })
  return { asked, progress, events: events.calls }
}

test('a Gmail address is connected with one click, and every other mailbox with two', async () => {
  // The spaces around the address check that it is trimmed, both on the button and in the request.
  const { asked, events } = openScreen(' ada@gmail.com ', { success: true, data: false })
  await button('Continue with ada@gmail.com').click()
  await expect.element(page.getByText(/You signed in with your Gmail address/)).toBeVisible()
  await expect.element(button('Outlook')).not.toBeInTheDocument()

  // The suggestion gives way to the list of providers, and the sign-in address brings it back.
  await button('Use a different account').click()
  await expect.element(page.getByText('Where is your mail?')).toBeVisible()
  await expect.element(button('Continue with ada@gmail.com')).not.toBeInTheDocument()
  await button('Gmail').click()
  await button('IMAP / SMTP').click()
  await button('Use my sign-in address').click()
  await expect.element(button('Continue with ada@gmail.com')).toBeVisible()

  // Of the five clicks three ask the parent for something; the two that switch views do not.
  // Returning to the suggestion does not report it as shown a second time.
  expect(asked).toEqual([['google', 'ada@gmail.com'], ['google'], ['imap']])
  expect(events).toEqual([
    ['onboarding_shown', { state: 'first_run' }],
    ['onboarding_email_suggested_shown', { provider: 'google' }],
    ['onboarding_email_suggested_clicked', { provider: 'google' }],
    ['onboarding_use_different_account_clicked', {}],
    ['onboarding_provider_picked', { provider: 'google' }],
    ['onboarding_provider_picked', { provider: 'imap' }],
  ])
})

test('a user whose account was disconnected sees the reason, and the progress of the new connection', async () => {
  // A true answer to hadAnyAccount makes this a disconnected user instead of a first run.
  const { events, progress } = openScreen('ada@ellison-prints.example', { success: true, data: true })
  await expect.element(page.getByText(/Your mailbox is no longer connected/)).toBeVisible()
  await expect.element(page.getByRole('note', { name: /your mail stays with the provider/i })).toBeVisible()
  await expect.element(button('Use a different account')).not.toBeInTheDocument()
  expect(events).toEqual([['onboarding_shown', { state: 'disconnected' }]])

  const status = page.getByRole('status')
  progress.value = { awaitingBrowser: true }
  await expect.element(status).toHaveTextContent('Continue in your browser')
  // With both flags set, the setup text wins over the one about the browser. The providers stay
  // enabled meanwhile, so another choice is still possible.
  progress.value = { awaitingBrowser: true, pending: true }
  await expect.element(status).toHaveTextContent('Setting up your mailbox…')
  await expect.element(button('Outlook')).toBeEnabled()
})

test('the mailbox can be chosen even if the main process does not answer', async () => {
  // No session and a failed answer together: the screen falls back to the first run and offers the
  // list.
  const { asked, events } = openScreen(null, { success: false, error: { message: 'Down' } })
  await button('Outlook').click()
  expect(asked).toEqual([['outlook']])
  // Polled, because the event does not have to be there yet when the click is done.
  await expect.poll(() => events[0]).toEqual(['onboarding_shown', { state: 'first_run' }])
  await expect.element(page.getByText('Where is your mail?')).toBeVisible()
})
