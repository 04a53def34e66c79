/*
 * Runs the application against a local platform server, and checks the way from the login page to
 * the inbox and what a page may load. The first test starts the application three times: for a
 * sign-in, with its requests dropped, and with a server that says that the login has ended. The
 * order matters, because each later start relies on the cookies that the one before has left.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { json } from '#dev/platform-server/answers.ts'
import { startApp, type TestApp } from './support/start-app.ts'
import { createUserBrowser } from './support/user-browser.ts'
import { waitFor } from './support/wait-for.ts'

const door = (app: TestApp) => app.page().getByRole('button', { name: 'Anmelden', exact: true })
const cookies = (app: TestApp) => app.page().context()
const inbox = (app: TestApp) => app.page().waitForURL(/#\/inbox$/)

test('a user signs in at the window, is let in without a network, and hears when that has ended', {
  timeout: 120_000,
}, async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: { ...browser.environment, LANG: 'de_DE.UTF-8' } })
  await door(app).click()
  expect(app.page().url()).toMatch(/#\/login\?next=\/inbox$/)
  await browser.signIn(app)
  await inbox(app)
  await app.process().quit()
  // The system's language, which nobody has chosen here.
  expect(readFileSync(join(app.userDataFolder, 'user-config.json'), 'utf8')).not.toContain('de-DE')

  const { faults } = app.platform
  // The two patterns match any path, so the next start gets no answer to a GET or a POST. Each
  // plan returns the function that ends it, which is called once that start is over.
  const ends = (['GET /{...path}', 'POST /{...path}'] as const).map(endpoint =>
    faults.plan(endpoint, { drop: 'before-effect' }, 1000),
  )
  await app.startAgain()
  await inbox(app)
  // Cookies count their expiry in seconds, so the milliseconds are divided first; 3600 adds an
  // hour. Without an expiry this would be a session cookie, which need not outlive the quit.
  const expires = Date.now() / 1000 + 3600
  await cookies(app).addCookies([{ name: 'left', value: '1', url: app.platform.origins.default, expires }])
  await app.process().quit()
  for (const end of ends) end()

  // Here the server does answer, and denies the login. Unlike the silence before, this has to end
  // the session and clear the cookies, also the one added by hand.
  faults.plan('GET /api/is_login', { answer: json({ status: 1, data: { is_login: false } }) })
  await app.startAgain()
  await app.page().getByText('Deine Anmeldung ist abgelaufen.').waitFor()
  await waitFor('the cookies to go', async () => (await cookies(app).cookies()).length === 0)
  await door(app).click()
  await browser.signIn(app)
  await inbox(app)
})

test('a page runs no script from elsewhere, and shows pictures from anywhere', async () => {
  const app = await startApp()
  await app.page().getByRole('heading').waitFor()
  const { default: picture } = app.platform.origins
  app.platform.faults.plan('GET /picture', {
    answer: {
      status: 200,
      headers: { 'content-type': 'image/svg+xml' },
      body: '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>',
    },
  })
  // Runs as a string in the page, with the picture's origin filled in here. The listener comes
  // before the elements, so no violation is missed. As push returns the new length, the promise
  // resolves at the third one; with fewer, the test would hang until its time limit.
  const seen = await app.page().evaluate(`(async () => {
    const refused = []
    const allRefused = new Promise(resolve => {
      addEventListener('securitypolicyviolation', ({ blockedURI }) => refused.push(blockedURI) === 3 && resolve())
    })
    const add = (name, values) => document.body.appendChild(Object.assign(document.createElement(name), values))
    add('script', { text: 'window.hasRun = true' })
    add('script', { src: 'https://elsewhere.example/script.js' })
    const sent = await fetch('https://elsewhere.example/data').then(() => true, () => false)
    const picture = add('img', { src: '${picture}/picture' })
    await Promise.all([picture.decode(), allRefused])
    return { refused, sent, hasRun: 'hasRun' in window, width: picture.naturalWidth }
  })()`)
  // The width 7 is that of the planned SVG, which shows that the picture was loaded and decoded.
  expect(seen).toEqual({
    refused: ['inline', 'https://elsewhere.example/script.js', 'https://elsewhere.example/data'],
    ...{ sent: false, hasRun: false, width: 7 },
  })
})
