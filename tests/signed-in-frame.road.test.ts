/*
 * Takes one user from the first sign-in to a second one and watches what the frame around the
 * modes does meanwhile. Links are opened by a separate process, logged by the application and
 * collected in the page by a listener, which has to be set again after each reload. Later the
 * application starts while the platform drops its requests, and the session ids in the recorded
 * cookies show that signing in again gives a new session.
 */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startApp, type TestApp } from '#tests/support/start-app.ts'
import { createUserBrowser } from '#tests/support/user-browser.ts'
import { waitFor } from '#tests/support/wait-for.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge
declare const received: unknown[]

const button = (app: TestApp, name: string) => app.page().getByRole('button', { name, exact: true })
const currentMode = (app: TestApp) => app.page().locator('[aria-current="page"]').getAttribute('aria-label')

/** As the mail screen will do it. */
const listenToLinks = (app: TestApp) =>
  app.page().evaluate(() => {
    // Functions run in the page cannot reach variables of the test, so the list lives on the
    // page's global object. A reload discards it together with the listener.
    Object.assign(globalThis, { received: [] })
    vedovudBridge.inbox.onAction(action => received.push(action))
  })
const openLink = async (app: TestApp, link: string) => {
  const options = { env: app.environment, stdio: 'ignore' } as const
  // Splitting gives one part more than there are matches: 1 with no link logged, 2 after the
  // first. Only the growth matters here.
  const links = () => app.process().output().split('Deep-link navigate').length
  const before = links()
  const start = spawn(join(app.userDataFolder, 'open-link'), [link], options)
  afterUse(() => start.kill())
  await waitFor('the link', () => links() > before)
}
const receivedLinks = (app: TestApp) => app.page().evaluate(() => received)

test('from the first sign-in to the sign-out: modes, waiting links, a start without network', {
  timeout: 120_000,
}, async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment })
  const { platform } = app
  await button(app, 'Sign in').waitFor()
  await listenToLinks(app)
  await openLink(app, 'vedovud://notif?emailId=7')
  // The link has been logged by now, so an empty list means that it is held back until the
  // sign-in.
  expect(await receivedLinks(app)).toEqual([])

  await button(app, 'Sign in').click()
  await browser.signIn(app)
  await button(app, 'Mara Ellison').waitFor()
  expect(await currentMode(app)).toBe('Mail')
  await waitFor('the link', async () => (await receivedLinks(app)).length > 0)
  expect(await receivedLinks(app)).toEqual([{ kind: 'openEmail', emailId: '7' }])

  await button(app, 'Doduz Adevu').click()
  expect(await currentMode(app)).toBe('Doduz Adevu')
  // Shift+Tab moves the focus one button back, which makes this depend on Calendar standing
  // directly before the mode that was clicked.
  await app.page().keyboard.press('Shift+Tab')
  await app.page().keyboard.press('Enter')
  expect(await currentMode(app)).toBe('Calendar')

  // Waiting begins before the reload, or the event could pass unnoticed.
  const loadedAnew = app.page().waitForEvent('load')
  await app.page().evaluate(() => void vedovudBridge.window.reload())
  await loadedAnew
  await button(app, 'Mara Ellison').waitFor()
  await listenToLinks(app)
  await openLink(app, 'vedovud://notif?emailId=8')
  await waitFor('the next link', async () => (await receivedLinks(app)).length > 0)

  // The name button must appear although no request gets through. Each plan returns the function
  // that ends it, and both are ended before the sign-out.
  const endSilence = (['GET /{...path}', 'POST /{...path}'] as const).map(endpoint =>
    platform.faults.plan(endpoint, { drop: 'before-effect' }, 1000),
  )
  await app.process().quit()
  await app.startAgain()
  await button(app, 'Mara Ellison').click()
  for (const end of endSilence) end()

  await button(app, 'Sign out').click()
  await button(app, 'Sign in').waitFor()
  const sessionsOf = (requests: typeof platform.requests.all) =>
    new Set(requests.flatMap(({ headers }) => headers.cookie?.match(/(?<=session_id=)[^;]+/g) ?? []))
  const [before, count] = [sessionsOf(platform.requests.all), platform.requests.all.length]
  await button(app, 'Sign in').click()
  await browser.signIn(app)
  await button(app, 'Mara Ellison').waitFor()
  const after = sessionsOf(platform.requests.all.slice(count))
  // One session before, one after, and none in common.
  expect([before.size, after.size, before.intersection(after).size]).toEqual([1, 1, 0])
})
