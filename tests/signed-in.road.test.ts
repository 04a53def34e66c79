/*
 * Checks how a sign-in link reaches the application and what the session leaves behind. A script
 * in the browser's place writes down the sign-in address, the test follows it, and the resulting
 * callback starts the application, which had been killed in between. Later stages use that same
 * session: a start against a silent platform, a search of the files for secrets, a burst of
 * refusals, waiting links and the sign-out. Request counts run over the whole test, so a start or
 * request added earlier shifts the expected numbers.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import type { PlatformServer } from '#dev/platform-server/server.ts'
import { signInGrants } from '#dev/platform-server/sign-in-grants.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { followPage } from '#tests/support/auth-world.ts'
import { startApp, type TestApp } from '#tests/support/start-app.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge
declare const received: unknown[]
declare const localStorage: { getItem(key: string): string | null; setItem(key: string, value: string): void }

const MARA = 'mara.ellison@mailmoor.example'
const REGISTRATION = 'POST /api/vu-zodar/devices/register'

const whoIsSignedIn = (app: TestApp) =>
  app.page().evaluate(async () => (await vedovudBridge.auth.getSession())?.email)

/** Every text that opens a session, as the platform has seen it. */
const secretsOf = ({ requests }: PlatformServer): ReadonlySet<string> => {
  const sent = requests.all.flatMap(({ query, headers }) => [
    ...['code', 'token', 'code_verifier'].map(name => query.get(name) ?? ''),
    ...(headers.cookie?.match(/(?<=session_id=)[^;]+/g) ?? []),
  ])
  // Names that a request lacks give an empty text, which has to go: every file contains the empty
  // text, so it would be reported as a readable secret.
  return new Set(sent.filter(Boolean))
}

const readableSecrets = ({ userDataFolder, platform }: TestApp): readonly string[] => {
  // Latin-1 decodes any bytes without an error, so databases and other binary files can be
  // searched like text.
  const written = readdirSync(userDataFolder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
  return [...secretsOf(platform)].filter(secret => written.some(text => text.includes(secret)))
}

/** The browser encrypts them with a key that everybody knows, so there must be none. */
const storedCookies = (userDataFolder: string): unknown => {
  const cookies = new DatabaseSync(join(userDataFolder, 'browser/Default/Cookies'), { readOnly: true })
  const found = cookies.prepare('SELECT host_key, name FROM cookies').all()
  cookies.close()
  return found
}

test('a link signs in although it starts the application, and the session stays until the user ends it', {
  timeout: 180_000,
}, async () => {
  const folder = temporaryFolder()
  const [browser, openedPages] = [join(folder, 'browser'), join(folder, 'pages')]
  // The script only appends the address it is given to a file, and mode 0o700 makes it executable.
  writeFileSync(browser, `#!/bin/sh\necho "$1" >> '${openedPages}'\n`, { mode: 0o700 })
  const app = await startApp({ environment: { BROWSER: browser } })
  const { platform, userDataFolder } = app
  /** As the system does it. */
  const openLink = (link: string) => {
    const start = spawn(join(userDataFolder, 'open-link'), [link], { env: app.environment, stdio: 'ignore' })
    afterUse(() => start.kill())
    return start
  }

  // One that nobody here has asked for signs in only when the user says so, also when it starts the application.
  await app.process().kill()
  // The code comes directly from the platform's store, so the application has no sign-in of its
  // own under way that it could belong to.
  const code = platform.store.of(signInGrants).issue()
  const asking = openLink(`vedovud://auth/callback?${new URLSearchParams({ code, provider: 'google' })}`)
  // The link has started this process, so the test has to connect to it.
  await app.process().reconnect()
  const question = app.page().getByRole('alertdialog')
  await question.waitFor()
  // The last button declines: afterwards nobody is signed in.
  await question.getByRole('button').last().click()
  await question.waitFor({ state: 'detached' })
  expect(await whoIsSignedIn(app)).toBeUndefined()
  asking.kill()
  // The next start waits until this process has ended, so the two do not overlap.
  await once(asking, 'exit')
  await app.startAgain()

  await app.page().evaluate(() => void vedovudBridge.auth.login({ provider: 'web_select' }))
  // Neither a missing file nor an empty one ends the wait, because both give a falsy value.
  const address = await waitFor(
    'the browser',
    () => existsSync(openedPages) && readFileSync(openedPages, 'utf8'),
  )
  // Whatever the application needs to complete this sign-in must outlive the kill, because a new
  // process receives the callback.
  await app.process().kill()
  const callback = new URLSearchParams((await followPage(address.trim())) as Record<string, string>)
  const started = openLink(`vedovud://auth/callback?${callback}`)
  // Listening starts before the kill, so the exit cannot be missed.
  const ended = once(started, 'exit')
  await platform.requests.waitFor(REGISTRATION, 1, 30_000)
  started.kill()
  // Exit code 0 and no signal: the process ends in order when told to. One that the signal itself
  // had ended would give null and the signal's name.
  expect(await ended).toEqual([0, null])

  // Nothing waits for a platform that takes every request and answers none.
  const endSilence = (['GET /{...path}', 'POST /{...path}'] as const).map(endpoint =>
    platform.faults.plan(endpoint, { silentAfterBytes: 0 }, 1000),
  )
  await app.startAgain()
  expect(await whoIsSignedIn(app)).toBe(MARA)
  await app.process().quit()
  expect(readableSecrets(app)).toEqual([])
  const reports = platform.requests.to('POST /api/tracking/').map(({ body }) => body.toString())
  expect([...secretsOf(platform)].filter(secret => reports.some(text => text.includes(secret)))).toEqual([])
  // Guards the two searches above, which would find nothing either if no secrets had been
  // collected.
  expect(secretsOf(platform).size).toBeGreaterThanOrEqual(3)
  expect(storedCookies(userDataFolder)).toEqual([])
  for (const end of endSilence) end()

  // A crowd of refusals has the session checked once.
  await app.startAgain()
  await platform.requests.waitFor(REGISTRATION, 3, 30_000)
  await waitFor('the check of the start', () => platform.requests.to('GET /api/is_login').length >= 3)
  // Taken after the check of the start has arrived, so that one is not mistaken for an effect of
  // the refusals.
  const checks = platform.requests.to('GET /api/is_login').length
  platform.faults.plan('GET /api/credit_audit/availability', { answer: { status: 401 } }, 20)
  await app
    .page()
    .evaluate(() => Promise.all(Array.from({ length: 20 }, () => vedovudBridge.userCenter.getCredits())))
  await platform.requests.waitFor('GET /api/is_login', checks + 1)
  // Twenty calls are refused at once, and the count grows by 1, not by 20.
  expect(platform.requests.to('GET /api/is_login')).toHaveLength(checks + 1)

  // Links wait for the mail screen, and then lead there in their order.
  await app.page().evaluate(() => {
    Object.assign(globalThis, { received: [] })
    vedovudBridge.inbox.onAction(action => received.push(action))
  })
  // The first link needs more than 1 part and the second more than 2. Waiting for each before
  // opening the next fixes their order.
  for (const [count, link] of ['vedovud://reconnect?platform=gmail', 'vedovud://notif?emailId=7'].entries()) {
    openLink(link)
    await waitFor('the link', () => app.process().output().split('Deep-link navigate').length > count + 1)
  }
  await app.page().evaluate(() => vedovudBridge.inbox.ready())
  // The first link names no address, which arrives as an empty text.
  expect(await app.page().evaluate(() => received)).toEqual([
    { kind: 'reconnectAccount', email: '', platform: 'gmail' },
    { kind: 'openEmail', emailId: '7' },
  ])

  const context = app.page().context()
  // Gives the sign-out a cookie to remove, while the theme set next is something that it must
  // leave alone.
  await context.addCookies([{ name: 'session_id', value: 'left', url: platform.origins.default }])
  await app.page().evaluate(() => localStorage.setItem('theme', 'dark'))
  await app.page().evaluate(() => vedovudBridge.auth.logout())
  await waitFor('the cookies to go', async () => (await context.cookies()).length === 0)
  expect(await app.page().evaluate(() => localStorage.getItem('theme'))).toBe('dark')
  expect(await whoIsSignedIn(app)).toBeUndefined()
})
