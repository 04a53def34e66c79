import { expect, test } from 'vitest'
import { sessionIdOf, sessions } from '#local-backend/sessions.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { runBackendProcess } from './support/backend-process.ts'
import { startApp, type TestApp } from './support/start-app.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { createUserBrowser } from './support/user-desktop.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge

const OWN = 'Your own mail'
const SAMPLE = 'Mara Ellison'

const button = (app: TestApp, name: string) => app.page().getByRole('button', { name, exact: true })

const signIn = async (app: TestApp, browser: ReturnType<typeof createUserBrowser>, name: string) => {
  await button(app, 'Sign in').click()
  await browser.signIn(app, name)
  await button(app, name).waitFor()
}

const switchCategoriesOn = (app: TestApp) =>
  app.page().evaluate(() => vedovudBridge.mail.updateUnifiedCategorySettings({ enabled: true }))
const readCategories = (app: TestApp) =>
  app.page().evaluate(() => vedovudBridge.mail.getUnifiedCategorySettings())

test('the own user is still signed in, with their setting, after both programs were killed', async () => {
  const dataFolder = temporaryFolder()
  const { port, kill } = await runBackendProcess(dataFolder)
  const browser = createUserBrowser()
  const app = await startApp({ environment: { ...browser.environment, VEDOVUD_PLATFORM_PORT: String(port) } })
  await signIn(app, browser, OWN)
  expect(await switchCategoriesOn(app)).toMatchObject({ success: true })

  await Promise.all([kill(), app.process().kill()])
  await runBackendProcess(dataFolder, port)
  await app.startAgain()
  await button(app, OWN).waitFor()
  expect(await readCategories(app)).toMatchObject({ success: true, data: { enabled: true } })
})

test('after the sample user, the own user sees nothing of theirs and sends nothing of theirs', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment })
  const { requests, store, users } = app.backend
  await signIn(app, browser, SAMPLE)
  expect(await switchCategoriesOn(app)).toMatchObject({ success: true })
  const sampleSession = sessionIdOf(await requests.waitFor('PATCH /api/vu-zodar/settings/{section}'))
  await button(app, SAMPLE).click()
  await button(app, 'Sign out').click()
  await button(app, 'Sign in').waitFor()
  await requests.waitFor('POST /api/logout')

  const requestsBefore = requests.all.length
  await signIn(app, browser, OWN)
  await button(app, OWN).click()
  await button(app, 'Sign out').waitFor()
  expect(await readCategories(app)).toMatchObject({ success: true, data: { enabled: false } })
  const known = await app
    .page()
    .evaluate(() => Promise.all([vedovudBridge.auth.getSession(), vedovudBridge.userCenter.getInfo()]))
  const shown = (await app.page().content()) + JSON.stringify(known)
  await app.process().quit()

  const later = requests.all.slice(requestsBefore)
  const sent = later
    .map(({ query, headers, body }) => `${query} ${JSON.stringify(headers)} ${body}`)
    .join('\n')
  const traces = [...Object.values(store.user), sampleSession]
  expect(traces.filter(trace => shown.includes(trace) || sent.includes(trace))).toEqual([])
  expect(shown).toContain(users.own?.user.email)
  expect(store.of(sessions).isOpen(sampleSession)).toBe(false)
})

test('the sign-in page says that its tab can be closed once the application has come in', async () => {
  const app = await startApp()
  const { default: origin } = app.backend.origins
  const tab = await app.page().context().newPage()
  await tab.goto(`${origin}/login/continue`)
  const link = new URL((await tab.getByRole('link', { name: OWN }).getAttribute('href')) ?? '')
  await tab.getByText('It needs no account').click()
  await app.backend.requests.waitFor('GET /login/outcome/{pageId}', 2)
  expect(await tab.getByRole('link').count()).toBe(2)
  await fetch(`${origin}/api/auth${link.search}`)
  await tab.getByText('You can close this tab.').waitFor()
})
