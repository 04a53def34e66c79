/*
 * Follows the user of "Your own mail" through sign-in, a change of user, a crash and a tour of the
 * screens. The tests combine the application, a browser that signs in for it, and a backend that
 * either records its requests in this process or runs in one of its own, so that it can be killed.
 * Most checks compare what the page shows with what the backend was asked or has stored. The last
 * test does without the application and completes the sign-in with a plain request.
 */
import { chromium } from 'playwright'
import { expect, inject, test } from 'vitest'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { sessionIdOf, sessions } from '#local-backend/sessions.ts'
import { findBrowser } from '#platform/browser/find-browser.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { runBackendProcess } from './support/app/backend-process.ts'
import { startApp, type TestApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { startBackend } from './support/local-backend.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { endpointOf, trustTestAuthority } from './support/mail-servers/mail-credentials.ts'
import { smtpServer } from './support/mail-servers/smtp-server.ts'
import { linkOnPage } from './support/sign-in-page.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const OWN = 'Your own mail'
const SAMPLE = 'Mara Ellison'

const button = (app: TestApp, name: string) => app.page().getByRole('button', { name, exact: true })

/**
 * The button that carries the user's name appears after the sign-in, so waiting for it keeps
 * callers from acting too early.
 */
const signIn = async (app: TestApp, browser: ReturnType<typeof createUserBrowser>, name: string) => {
  await button(app, 'Sign in').click()
  await browser.signIn(app, name)
  await button(app, name).waitFor()
}

/** Opens another client for the own user, with its own session. */
const openSettings = async (origin: string) => {
  // The query of the link on the sign-in page is all that the auth endpoint needs here. Requesting
  // it directly yields a session cookie without involving the application.
  const { search } = new URL(await linkOnPage(`${origin}/login/continue`, OWN))
  const cookie = (await fetch(`${origin}/api/auth${search}`)).headers.get('set-cookie') ?? ''
  // Init is spread last, so an init with headers of its own would replace the cookie. The callers
  // below pass only a method and a body.
  const ask = async (init?: RequestInit) =>
    (await fetch(`${origin}/api/vu-zodar/settings`, { headers: { cookie }, ...init })).json()
  return { read: () => ask(), save: (change: object) => ask({ method: 'PUT', body: JSON.stringify(change) }) }
}

test('after application and backend were killed, the user of "Your own mail" is still signed in, with their settings', async () => {
  const dataFolder = temporaryFolder()
  // The data folder and the port are kept for the second start. The folder carries sessions and
  // settings over, and the application knows the backend only by the port in its environment.
  const { origin, port, kill } = await runBackendProcess(dataFolder)
  const browser = createUserBrowser()
  const app = await startApp({ environment: { ...browser.environment, VEDOVUD_PLATFORM_PORT: String(port) } })
  await signIn(app, browser, OWN)
  const settings = await openSettings(origin)
  await settings.save({ promo_signature_enabled: false })

  // Both are killed instead of quit, so whatever is found afterwards must have been stored before
  // this moment.
  await Promise.all([kill(), app.process().kill()])
  // The backend has to be up before the application starts again, because that start already needs
  // an answer about the session.
  await runBackendProcess(dataFolder, port)
  await app.startAgain()
  await button(app, OWN).waitFor()
  // This comes from the backend, which answers only a valid session.
  expect(await app.page().evaluate(() => vedovudBridge.userCenter.getInfo())).not.toBeNull()
  expect(await settings.read()).toMatchObject({ settings: { promo_signature_enabled: false } })
})

test('after the sample user, the user of "Your own mail" sees and sends nothing of theirs', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment })
  const { requests, store, users } = app.backend
  await signIn(app, browser, SAMPLE)
  // The session is only readable from a request made while the sample user is signed in, so it is
  // kept here for the checks at the end.
  const sampleSession = sessionIdOf(await requests.waitFor('GET /api/user'))
  await button(app, SAMPLE).click()
  await button(app, 'Sign out').click()
  await button(app, 'Sign in').waitFor()
  // The logout still belongs to the sample user. Waiting for it keeps it in front of the boundary
  // that the next step sets.
  await requests.waitFor('POST /api/logout')

  const requestsBefore = requests.all.length
  await signIn(app, browser, OWN)
  // Opens the menu of the user, so that its content is part of the HTML that is searched below.
  await button(app, OWN).click()
  await button(app, 'Sign out').waitFor()
  const known = await app
    .page()
    .evaluate(() => Promise.all([vedovudBridge.auth.getSession(), vedovudBridge.userCenter.getInfo()]))
  const shown = (await app.page().content()) + JSON.stringify(known)
  // Quitting comes before the requests are collected, so anything sent on the way out is searched
  // as well.
  await app.process().quit()

  const later = requests.all.slice(requestsBefore)
  const sent = later
    .map(({ query, headers, body }) => `${query} ${JSON.stringify(headers)} ${body}`)
    .join('\n')
  const traces = [...Object.values(store.user), sampleSession]
  // Filtering keeps the leaked values themselves, so a failure names them.
  expect(traces.filter(trace => shown.includes(trace) || sent.includes(trace))).toEqual([])
  // Guards against a hollow success: a page without any user data would pass the search for traces
  // too.
  expect(shown).toContain(users.own?.user.email)
  expect(store.of(sessions).isOpen(sampleSession)).toBe(false)
})

/** Matches the elements that show while something loads. */
const WAITING =
  'document.getAnimations().filter(({ effect }) => effect.getTiming().iterations === Infinity && effect.target.checkVisibility()).map(({ effect }) => effect.target.className)'

test('no screen, settings page or search keeps the user of "Your own mail" waiting, and refused requests are not repeated endlessly', async () => {
  // The authority must be known in two processes. The application gets it through
  // NODE_EXTRA_CA_CERTS, which Node reads only when it starts, so it has to be in the environment
  // from the beginning.
  trustTestAuthority()
  const account = mailAccount()
  const smtp = await smtpServer(account)
  const browser = createUserBrowser()
  const app = await startApp({
    environment: { ...browser.environment, NODE_EXTRA_CA_CERTS: inject('certificates').authority },
  })
  const { address, password } = account
  const endpoints = { imap: endpointOf(account, 'implicit'), smtp: endpointOf(smtp, 'implicit') }
  const { users, requests } = app.backend
  // The account is stored before the sign-in, so the own user has a mailbox as soon as the screens
  // load.
  users.own?.of(imapAccounts).put({ address, username: address, password, ...endpoints })
  const start = performance.now()
  await signIn(app, browser, OWN)
  const page = app.page()
  // The list holds the class names of elements with endless animations. A failure therefore shows
  // both the place and the element that kept spinning.
  const settled = (place: string) => expect.poll(() => page.evaluate(WAITING), { message: place }).toEqual([])

  for (const mode of ['Vedovud Agent', 'Calendar', 'Doduz Adevu', 'Mail']) {
    await button(app, mode).first().click()
    await settled(mode)
  }
  await page.keyboard.press('Control+,')
  const pages = page.getByRole('dialog', { name: 'Settings' }).locator('button[aria-current]')
  // Calling all() takes the elements present at that moment and does not wait. The fifth button
  // has to exist first, or the loop might visit too few pages or none.
  await pages.nth(4).waitFor()
  for (const settingsPage of await pages.all()) {
    await settingsPage.click()
    await settled(await settingsPage.innerText())
  }
  await page.keyboard.press('Escape')
  await button(app, 'Search mail and people').click()
  await page.keyboard.type('bridges')
  await settled('search')

  // Groups by method and path without the query, so repeated requests that differ only in their
  // query still add up.
  const counts = Map.groupBy(requests.all, ({ method, path }) => `${method} ${path}`)
  // Regular requests come three or four times a minute, and a busy machine needs several minutes.
  const limit = 11 + 4 * Math.ceil((performance.now() - start) / 60_000)
  expect([...counts].filter(([, asked]) => asked.length > limit).map(([endpoint]) => endpoint)).toEqual([])
})

test('the sign-in page says that its tab can be closed when the application has signed in', async () => {
  const { origins, requests } = await startBackend()
  const origin = origins.default
  // The browser is closed when the test ends, also when an expectation fails.
  await using browser = await chromium.launch({ executablePath: findBrowser() })
  const tab = await browser.newPage()
  await tab.goto(`${origin}/login/continue`)
  const link = new URL((await tab.getByRole('link', { name: OWN }).getAttribute('href')) ?? '')
  await tab.getByText('It needs no account').click()
  // A second question about the outcome shows that the page keeps asking while nobody has signed
  // in. Both links must still be offered then.
  await requests.waitFor('GET /login/outcome/{pageId}', 2)
  expect(await tab.getByRole('link').count()).toBe(2)
  // Completes the sign-in with the query of the link. The open tab learns of it only through its
  // repeated questions.
  await fetch(`${origin}/api/auth${link.search}`)
  await tab.getByText('You can close this tab.').waitFor()
})
