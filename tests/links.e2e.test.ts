/*
 * Opens deep links while the application runs or is closed, and checks what the page makes of
 * them. One test collects the inbox actions in an array that lives in the page, and compares it
 * before and after the sign-in. The other hands over a sign-in code that the application has not
 * asked for, and expects a question and no session.
 */
import { expect, test } from 'vitest'
import { signInGrants } from '#local-backend/sign-in-grants.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { reloadPage } from './support/app/reload-page.ts'
import { startApp, type TestApp } from './support/app/start-app.ts'
import { createUserBrowser, openLink } from './support/desktop/user-desktop.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge
/**
 * Exists only in the page, after listen has created it there; a reload throws it away.
 */
declare const received: unknown[]

const button = (app: TestApp, name: string) => app.page().getByRole('button', { name, exact: true })

/** Listens for links, as the mail screen does. */
const listen = (app: TestApp) =>
  app.page().evaluate(() => {
    Object.assign(globalThis, { received: [] })
    vedovudBridge.inbox.onAction(action => received.push(action))
  })
const receivedLinks = (app: TestApp) => app.page().evaluate(() => received)

test('links wait for the mail screen, and are then opened in order', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment })
  const open = async (link: string) => {
    // Splitting gives one part more than there are matches, so this is 1 before the first link.
    // Only the rise above the earlier value counts.
    const count = () => app.process().output().split('Deep-link navigate').length
    const before = count()
    await openLink(app, link)
    await waitFor('the link', () => count() > before, 60_000)
  }
  await button(app, 'Sign in').waitFor()
  await listen(app)
  await open('vedovud://reconnect?platform=gmail')
  await open('vedovud://notif?emailId=7')
  // Both links have already shown up in the output of the process, so an empty array means that
  // they are held back, not that they are still on their way.
  expect(await receivedLinks(app)).toEqual([])

  await button(app, 'Sign in').click()
  await browser.signIn(app)
  await button(app, 'Mara Ellison').waitFor()
  await waitFor('the links', async () => (await receivedLinks(app)).length === 2)
  expect(await receivedLinks(app)).toEqual([
    { kind: 'reconnectAccount', email: '', platform: 'gmail' },
    { kind: 'openEmail', emailId: '7' },
  ])

  await reloadPage(app)
  await button(app, 'Mara Ellison').waitFor()
  // The reload has removed the array and the listener. Starting from an empty array, a repeat of
  // the two earlier links would push the length past 1.
  await listen(app)
  await open('vedovud://notif?emailId=8')
  await waitFor('the next link', async () => (await receivedLinks(app)).length === 1)
})

test('a sign-in link that was not requested here needs a confirmation, also when it starts the application', async () => {
  const app = await startApp()
  await button(app, 'Sign in').waitFor()
  await app.process().quit()
  // Takes the code straight from the store of the backend, so no sign-in of the application
  // belongs to it.
  const code = app.backend.store.of(signInGrants).issue()
  await openLink(app, `vedovud://auth/callback?${new URLSearchParams({ code, provider: 'google' })}`)
  await app.process().reconnect()
  const question = app.page().getByRole('alertdialog')
  await question.getByRole('button', { name: 'Don’t sign in' }).click()
  await question.waitFor({ state: 'detached' })
  expect(await app.page().evaluate(() => vedovudBridge.auth.getSession())).toBeNull()
})
