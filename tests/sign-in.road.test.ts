/*
 * The whole way of a sign-in is walked here with real processes: the application, a browser, a
 * private message bus and the system's handling of links. `openDesktop` builds that environment in
 * a temporary folder and watches the application through the events and the log it writes there.
 * The test signs in three times, in between reuses a spent link, kills the application and offers
 * it a foreign session. At the end it searches the files the application left for the secrets the
 * platform has seen. The steps build on one another, since pages and logins are counted from the
 * start.
 */
import { execFile, spawn } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright'
import { expect, test } from 'vitest'
import { sessions } from '#dev/platform-server/sessions.ts'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { claimInstance } from '#platform/single-instance.ts'
import { afterUse } from './support/after-use.ts'
import { startPlatform } from './support/platform-server.ts'
import { startPrivateBus } from './support/private-bus.ts'
import { startSecretService } from './support/secret-service.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

const APPLICATION = fileURLToPath(import.meta.resolve('./support/sign-in-application.ts'))
const MARA = 'mara.ellison@mailmoor.example'

/** The system starts a process for each link, which takes its time on a busy machine. */
const until: typeof waitFor = (what, condition) => waitFor(what, condition, 30_000)

const openDesktop = async () => {
  const folder = temporaryFolder()
  const [userDataFolder, pagesFile] = [join(folder, 'data'), join(folder, 'opened-pages')]
  mkdirSync(userDataFolder)
  // Stands in for the browser: the script appends the address it is given to a file, one line for
  // each page. The mode makes it executable.
  writeFileSync(join(folder, 'browser'), `#!/bin/sh\necho "$1" >> '${pagesFile}'\n`, { mode: 0o700 })
  const platform = await startPlatform()
  const bus = await startPrivateBus()
  // The secret service is started on the private bus, so the bus has to be up first.
  await startSecretService(bus.address)
  // Without a display the system opens pages with `BROWSER`, with one links with the program registered for them.
  const desktop = {
    PATH: process.env.PATH,
    HOME: folder,
    NODE_COMPILE_CACHE: join(folder, 'compiled'),
    XDG_DATA_HOME: join(folder, 'share'),
    XDG_CONFIG_HOME: join(folder, 'config'),
    BROWSER: join(folder, 'browser'),
    DBUS_SESSION_BUS_ADDRESS: bus.address,
  }
  // These variables reach the application only through `start`. `openLink` passes just `desktop`,
  // so a process that a link starts does not get them from the test.
  const run = {
    ...desktop,
    APP_ENV: 'localhost',
    VEDOVUD_USER_DATA_DIR: userDataFolder,
    VEDOVUD_PLATFORM_PORT: String(platform.port),
  }
  // Chromium refuses to run with its sandbox as root, so the sandbox is turned off for user id 0.
  const browser = await chromium.launch({
    ...{ executablePath: findBrowser(), chromiumSandbox: process.getuid?.() !== 0 },
  })
  afterUse(() => browser.close())

  // A file that does not exist yet counts as empty, so the waits can begin before the first line
  // is written.
  const linesOf = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [])
  const events = () => linesOf(join(userDataFolder, 'events')).map(line => JSON.parse(line) as unknown[])
  const eventsCalled = (name: string) => events().filter(([first]) => first === name)
  // Takes the last 'running' event, because after a kill a link may have started the application
  // instead of `start`.
  const pid = () => Number(eventsCalled('running').at(-1)?.[1])
  const start = async (variables = {}) => {
    // Counted before the start, so that the 'ready' of an earlier run does not end the wait.
    const starts = eventsCalled('ready').length
    spawn(process.execPath, [APPLICATION], { env: { ...run, ...variables }, stdio: 'ignore' })
    await until('the application', () => eventsCalled('ready').length > starts)
  }
  const kill = async () => {
    // The id is read once, before the signal. When its folder in `/proc` is gone, the process has
    // ended and the next step meets no leftover of it.
    const running = pid()
    process.kill(running, 'SIGKILL')
    await until('its end', () => !existsSync(`/proc/${running}`))
  }
  // Ends whichever process is running last, also one that a link has started.
  afterUse(kill)

  return {
    ...{ platform, userDataFolder, events, eventsCalled, start, kill },
    /** As a later start of the application would. */
    tell: (...words: string[]) =>
      claimInstance({ userDataFolder, arguments: ['do', ...words], onLaterStart: () => undefined }),
    log: () => readFileSync(join(userDataFolder, 'logs/app.log'), 'utf8'),
    /** Opens what the application has sent to the browser, clicks, and gives the link behind it. */
    signInOnPage: async (name: string, count: number) => {
      // `count` is the number of pages opened so far, this one included: with 3 the third line is
      // read, at index 2.
      const address = await until('the browser', () => linesOf(pagesFile)[count - 1])
      const page = await browser.newPage()
      await page.goto(address)
      const link = await page.getByRole('link', { name }).getAttribute('href')
      await page.close()
      return link ?? ''
    },
    // Does not wait for the command. What the link did shows in the events or the log.
    openLink: (link: string) => void execFile('xdg-open', [link], { env: { ...desktop, DISPLAY: ':none' } }),
  }
}

/** Every text that opens a session, as the platform has seen it. */
const secretsOf = ({ requests }: Awaited<ReturnType<typeof startPlatform>>): Set<string> => {
  // Collects these values from the queries, and the session ids from the cookies: `session_id=abc;
  // x=1` gives `abc`.
  const names = ['code', 'token', 'code_verifier']
  const sent = requests.all.flatMap(({ query, headers }) => [
    ...names.map(name => query.get(name) ?? ''),
    ...(headers.cookie?.match(/(?<=session_id=)[^;]+/g) ?? []),
  ])
  // Empty texts have to go, as every file contains the empty string and would seem to hold a
  // secret.
  return new Set(sent.filter(Boolean))
}

test('people sign in through the browser in three ways, and no secret stays readable', {
  timeout: 120_000,
}, async () => {
  const { platform, ...desktop } = await openDesktop()
  const logins = (count: number) => until('the login', () => desktop.eventsCalled('login').length === count)

  await desktop.start()
  await desktop.tell('login', 'google')
  // Kept after its use, to be opened a second time during the next sign-in.
  const spent = await desktop.signInOnPage('Continue as Mara Ellison', 1)
  desktop.openLink(spent)
  await logins(1)

  await desktop.tell('logout')
  await until('the sign-out', () => desktop.eventsCalled('logout').length === 1)
  await desktop.tell('login', 'web_select')
  const link = await desktop.signInOnPage('Apple', 2)
  // The platform's refusal repeats the code, and goes into the log.
  desktop.openLink(spent)
  await until('the refusal', () => desktop.log().includes('Code exchange brought no session status:401'))
  await desktop.kill()
  // The application is dead, so this link starts it. The sign-in that was begun before the kill
  // still has to be completed, and the event reports a cold start.
  desktop.openLink(link)
  await logins(2)
  expect(desktop.events().findLast(([, name]) => name === 'auth_login_success')?.[2]).toMatchObject({
    provider: 'apple',
    cold_start: true,
  })

  // A link of somebody else, over a live session and as the start of the application.
  const asked = platform.requests.all.length
  // The session is a real one on the platform, but the application did not ask for it.
  const forged = `vedovud://auth/callback?session_id=${platform.store.of(sessions).open()}`
  // Splitting at the message gives one part more than there are messages, hence the minus one.
  const ignored = () => desktop.log().split('Ignoring auth callback').length - 1
  desktop.openLink(forged)
  await until('the refusal', () => ignored() === 1)
  await desktop.kill()
  desktop.openLink(forged)
  await until('the refusal', () => ignored() === 2)
  // Neither attempt may reach the platform, and nobody is asked whether to accept the session.
  expect(platform.requests.all).toHaveLength(asked)
  expect(desktop.eventsCalled('question')).toEqual([])

  await desktop.kill()
  // The other login endpoint keeps its session in a file of its own, which is why two session
  // files are expected below and no file of a pending login.
  await desktop.start({ APP_LOGIN_ENDPOINT: 'enterprise' })
  await desktop.tell('login', 'sso', MARA)
  desktop.openLink(await desktop.signInOnPage(MARA, 3))
  await logins(3)
  expect(desktop.eventsCalled('login')).toEqual(Array(3).fill(['login', MARA]))
  const files = readdirSync(desktop.userDataFolder)
  expect(files.filter(name => /^(session|login)/.test(name))).toEqual([
    'session-default',
    'session-enterprise',
  ])

  const secrets = secretsOf(platform)
  // Guards the search that follows: with an empty set it would find nothing and pass.
  expect(secrets.size).toBeGreaterThanOrEqual(8)
  // Reading as latin1 turns each byte into one character, so a secret in plain ASCII is also found
  // inside a binary file.
  const written = readdirSync(desktop.userDataFolder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
  // The foreign session id is added by hand, because it was not sent to the platform and so is
  // missing from the set.
  const readable = [...secrets, new URL(forged).searchParams.get('session_id') ?? ''].filter(secret =>
    written.some(text => text.includes(secret)),
  )
  expect(readable).toEqual([])
})
