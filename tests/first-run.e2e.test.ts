import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startApp, type TestApp } from './support/app/start-app.ts'
import { createUserBrowser, openLink } from './support/desktop/user-desktop.ts'
import { waitFor } from './support/wait-for.ts'
import { findSecrets, readFiles } from './support/written-texts.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const button = (app: TestApp, name: string) => app.page().getByRole('button', { name, exact: true })
const currentMode = (app: TestApp) => app.page().locator('[aria-current="page"]').getAttribute('aria-label')

/** Cuts the network, and returns how to restore it. */
const cutNetwork = ({ backend }: TestApp) => {
  const ends = (['GET /{...path}', 'POST /{...path}'] as const).map(endpoint =>
    backend.faults.plan(endpoint, { drop: 'before-effect' }, 1000),
  )
  return () => {
    for (const end of ends) end()
  }
}

const sessionsIn = (requests: TestApp['backend']['requests']['all']) =>
  new Set(requests.flatMap(({ headers }) => headers.cookie?.match(/(?<=session_id=)[^;]+/g) ?? []))

/** Returns all texts with which a session can be opened, as the backend has seen them. */
const secretsOf = ({ backend: { requests } }: TestApp): readonly string[] => {
  const names = ['code', 'token', 'code_verifier']
  const sent = requests.all.flatMap(({ query }) => names.map(name => query.get(name) ?? ''))
  return [...new Set(sent.filter(Boolean)), ...sessionsIn(requests.all)]
}

/** Returns those texts that can be read in the application's files or in its reports. */
const readable = ({ userDataFolder, backend }: TestApp, texts: readonly string[]) => {
  const reports = backend.requests.to('POST /api/tracking/').map(({ body }) => body.toString())
  const reported = reports.map(text => ({ place: 'the usage events', text }))
  return findSecrets([...readFiles(userDataFolder), ...reported], texts)
}

test('a new user signs in, works, comes back without a network, and leaves nothing behind', {
  timeout: 180_000,
}, async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: { ...browser.environment, LANG: 'de_DE.UTF-8' } })
  await button(app, 'Anmelden').click()
  expect(app.page().url()).toMatch(/#\/login\?next=\/inbox$/)

  // The application ends while the user is in the browser, and the link there starts it again.
  const link = await browser.followPage()
  await app.process().kill()
  const started = await openLink(app, link)
  await app.process().reconnect()
  await button(app, 'Mara Ellison').waitFor()

  expect(await currentMode(app)).toBe('E-Mail')
  await button(app, 'Kalender').click()
  expect(await currentMode(app)).toBe('Kalender')
  await app.page().keyboard.press('Shift+Tab')
  await app.page().keyboard.press('Enter')
  expect(await currentMode(app)).toBe('E-Mail')
  await app.page().evaluate(() => void vedovudBridge.window.close())
  await started.ended
  // The language is the system's, so it must not be stored as the user's choice.
  expect(readFileSync(join(app.userDataFolder, 'user-config.json'), 'utf8')).not.toContain('de-DE')

  const reconnect = cutNetwork(app)
  await app.startAgain()
  await button(app, 'Mara Ellison').click()
  const cookies = app.page().context()
  await cookies.addCookies([{ name: 'session_id', value: 'left', url: app.backend.origins.default }])
  await button(app, 'Abmelden').click()
  await button(app, 'Anmelden').waitFor()
  await waitFor('the cookies to go', async () => (await cookies.cookies()).length === 0)
  reconnect()

  const requestsBefore = app.backend.requests.all.length
  await button(app, 'Anmelden').click()
  await browser.signIn(app)
  await button(app, 'Mara Ellison').waitFor()
  const sessionsAfter = sessionsIn(app.backend.requests.all.slice(requestsBefore))
  const sessionsBefore = sessionsIn(app.backend.requests.all.slice(0, requestsBefore))
  expect([sessionsBefore.size, sessionsAfter.size]).toEqual([1, 1])
  expect(sessionsAfter.intersection(sessionsBefore).size).toBe(0)

  // There must be no cookies, because the browser would encrypt them with a well-known key.
  expect(await app.page().context().cookies()).toEqual([])
  await app.process().quit()
  expect(secretsOf(app).length).toBeGreaterThanOrEqual(6)
  expect(readable(app, secretsOf(app))).toEqual([])
})

test('a user whose session has expired is told so, and signs in again', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment })
  await button(app, 'Sign in').click()
  await browser.signIn(app)
  await button(app, 'Mara Ellison').waitFor()
  await app.process().quit()

  app.backend.faults.plan('GET /api/is_login', { answer: json({ status: 1, data: { is_login: false } }) })
  await app.startAgain()
  await app.page().getByText('Your sign-in has expired. Sign in again.').waitFor()
  await button(app, 'Sign in').click()
  await browser.signIn(app)
  await button(app, 'Mara Ellison').waitFor()
})
