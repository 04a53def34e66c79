import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startApp, type TestApp } from './support/app/start-app.ts'
import { createUserBrowser, openLink } from './support/desktop/user-desktop.ts'
import { CHANGES_ROUTE, LIST_ROUTE } from './support/mailbox/open-sync.ts'
import { startStopwatch } from './support/stopwatch.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge
declare const window: { arrivals: string[] }

const SAMPLE = 'Mara Ellison'
const POLL_ROUTE = 'GET /api/vu-zodar/poll/mail'
const FOR_EVER = { heldUntil: new Promise(() => undefined) }
/** A request that hangs ends after 30 s, so this limit shows that nothing has waited for it. */
const END_LIMIT_MS = 20_000

const getDatabaseFile = ({ userDataFolder, backend }: TestApp) =>
  join(userCacheDir(userDataFolder, backend.store.user.id), 'offline-mail.db')

/** Starts signed in, with a Gmail inbox that follows its changes. */
const startWithLiveInbox = async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 30 } })
  const { store, requests, faults } = app.backend
  const gmail = store.of(mailboxes).of('gmail')
  const click = (name: string) => app.page().getByRole('button', { name, exact: true }).click()
  const query = (sql: string, ...values: readonly string[]) => {
    using connection = new DatabaseSync(getDatabaseFile(app), { timeout: 5000 })
    return connection
      .prepare(sql)
      .all(...values)
      .map(row => Object.values(row)[0])
  }
  const countStored = (emailId: string) =>
    query('SELECT count(*) FROM email_folders WHERE email_id = ? AND folder_id = ?', emailId, 'INBOX')[0]
  /** Delivers mail, and waits until the change stream has passed it. */
  const deliverAndSettle = async () => {
    const polls = requests.to(POLL_ROUTE).length
    const { id } = gmail.deliver()
    await waitFor('the mail to be stored', () => countStored(id) === 1)
    await requests.waitFor(POLL_ROUTE, polls + 1)
  }
  /** Makes the request for a new message hang, and returns that message's id. */
  const hangPull = async () => {
    const pulls = requests.to(CHANGES_ROUTE).length
    const removers = [faults.plan(CHANGES_ROUTE, FOR_EVER, 100), faults.plan(LIST_ROUTE, FOR_EVER, 100)]
    const { id } = gmail.deliver()
    await requests.waitFor(CHANGES_ROUTE, pulls + 1)
    return { id, endFaults: () => removers.map(remove => remove()) }
  }

  await click('Sign in')
  await browser.signIn(app, SAMPLE)
  await requests.waitFor(POLL_ROUTE)
  await deliverAndSettle()
  return { app, browser, gmail, requests, click, query, countStored, deliverAndSettle, hangPull }
}

test('new mail reaches the database and the window at once, and only once although the application is killed meanwhile', async () => {
  const { app, gmail, requests, countStored, hangPull } = await startWithLiveInbox()
  await app.page().evaluate(() => {
    window.arrivals = []
    vedovudBridge.mail.onEmailsUpdated(({ accountId }) => window.arrivals.push(accountId))
  })
  const polls = requests.to(POLL_ROUTE).length
  const elapsedMs = startStopwatch()
  const first = gmail.deliver()
  await app.page().waitForFunction(id => window.arrivals.includes(id), gmail.accountId)
  await waitFor('the mail to be stored', () => countStored(first.id) === 1)
  // Earlier than the first regular sync, which comes 30 s after the sign-in.
  expect(elapsedMs()).toBeLessThan(10_000)

  await requests.waitFor(POLL_ROUTE, polls + 1)
  const second = await hangPull()
  await app.process().kill()
  // Compares the cursors, because the stream also reports other changes, and the number of requests says nothing.
  const asked = requests.to(POLL_ROUTE)
  const cursor = new URLSearchParams(asked.at(-1)?.query).get('cursor')
  expect(countStored(second.id)).toBe(0)
  second.endFaults()
  await app.startAgain()
  const resumed = await requests.waitFor(POLL_ROUTE, asked.length + 1)
  expect(new URLSearchParams(resumed.query).get('cursor')).toBe(cursor)
  await waitFor('the mail to be stored', () => countStored(second.id) === 1)
})

test('sign-out and quit do not wait for a hanging request, and leave an intact database', async () => {
  const { app, browser, click, query, countStored, deliverAndSettle, hangPull, requests } =
    await startWithLiveInbox()
  const missed = await hangPull()
  await click(SAMPLE)
  await click('Sign out')
  await click('Sign in')
  missed.endFaults()
  const polls = requests.to(POLL_ROUTE).length
  const { ended } = await openLink(app, await browser.followPage(SAMPLE))
  // The program that passes on the link starts slowly on a busy machine.
  await ended
  // The next mailbox opens only after this one has closed, which must not wait 30 s for the hanging request.
  const waitedMs = startStopwatch()
  await requests.waitFor(POLL_ROUTE, polls + 2)
  expect(waitedMs()).toBeLessThan(END_LIMIT_MS)
  expect(countStored(missed.id)).toBe(1)

  await deliverAndSettle()
  await hangPull()
  const elapsedMs = startStopwatch()
  process.kill(app.process().processId)
  expect(await app.process().exitCode).toBe(0)
  expect(elapsedMs()).toBeLessThan(END_LIMIT_MS)
  expect(query('PRAGMA integrity_check')).toEqual(['ok'])
})

test('a database that could not be opened is tried again when the user asks, and the log names the cause', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment })
  const button = (name: string) => app.page().getByRole('button', { name, exact: true })
  const blockedFile = getDatabaseFile(app)
  mkdirSync(blockedFile, { recursive: true })
  await button('Sign in').click()
  await browser.signIn(app, SAMPLE)
  const question = app
    .page()
    .getByRole('alertdialog', { name: 'Your mail on this computer cannot be opened' })
  await question.waitFor()
  // The log is written a moment after the window has its answer.
  const log = join(app.userDataFolder, 'logs/app.log')
  const causes = () =>
    readFileSync(log, 'utf8').match(/The mailbox could not be opened.*unable to open/g)?.length ?? 0
  await waitFor('the cause in the log', () => causes() > 0)

  const causesBefore = causes()
  await question.getByRole('button', { name: 'Try again' }).click()
  // Counts the causes in the log, because the next question can come before the first one is seen to close.
  await waitFor('the next cause in the log', () => causes() > causesBefore)
  await question.waitFor()
  rmSync(blockedFile, { recursive: true })
  await question.getByRole('button', { name: 'Try again' }).click()
  await app.page().locator('[data-line-key]').first().waitFor()
  await button(SAMPLE).click()
  await button('Sign out').click()
  await button('Sign in').waitFor()
})
