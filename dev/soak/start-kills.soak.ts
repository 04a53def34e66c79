// Kills the application while it starts, migrates the database of an older version, signs in or out, or saves
// a setting. Every file must stay readable, and the next start must show everything that was there before.

import { deepStrictEqual, ok } from 'node:assert'
import { globSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { ACCENT_COLORS } from '#shared/config/accents.ts'
import { killStartingApp } from '#tests/support/app/running-app.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { openLink } from '#tests/support/desktop/user-desktop.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { writeEarlierDatabase } from '../../src/db-worker/fixtures/earlier-database.ts'
import { waitForEqualCache } from './compare-cache.ts'
import { readLists } from './folders.ts'
import { checkFiles } from './readable-files.ts'
import { runScenario, type World } from './world.ts'

type Row = Readonly<Record<string, string | number | null>>

const KILLS = Number(process.env.SOAK_KILLS ?? 40)
const MAX_KILLS_OF_A_START = 3
const EARLIER_VERSIONS = [26, 37, 40, 48] as const
/**
 * The rows of these tables move into the database of the older version. The rest of the current
 * database is deleted with its file.
 */
const KEPT_TABLES = ['accounts', 'emails', 'email_bodies', 'email_folders', 'folder_cursors', 'draft_pending']
/**
 * The limits of the random pause before a kill, for each kind of work.
 */
const MAX_SIGN_IN_MS = 1500
const MAX_SIGN_OUT_MS = 1500
const MAX_SAVING_MS = 400

/**
 * Kills the application during some starts in a row. Returns how many, because the duration of a start
 * depends on the machine's load.
 */
const killStarts = async ({ app, random }: World, startMs: number): Promise<number> => {
  const kills = 1 + random.below(MAX_KILLS_OF_A_START)
  for (let kill = 0; kill < kills; kill++) {
    // The pause is drawn from the duration of the last measured start, so that a kill can hit any
    // stage of it.
    await killStartingApp(app.environment, () => pause(random.below(startMs)))
    // Checked after each kill, because the next start could already repair what this one broke.
    checkFiles(app.userDataFolder)
  }
  return kills
}

type Killing = Readonly<{
  where: string
  /** Checks the result after the next start. */
  check?: () => Promise<void>
}>

const killInStart = async (world: World, startMs: number): Promise<Killing> => {
  // The running application has to end first, so that the kills hit only the starts.
  await world.app.process().quit()
  return { where: `${await killStarts(world, startMs)} starts` }
}

const killInMigration = async (world: World, startMs: number): Promise<Killing> => {
  const { app, databaseFile, query, random } = world
  await app.process().quit()
  // Read after the application has quit and before the files are deleted, so the rows include its
  // last writes.
  const rows = KEPT_TABLES.map(table => [table, query<Row>(`SELECT * FROM ${table}`)])
  // The log and its index belong to the deleted database. SQLite must not find them beside the new
  // one.
  for (const ending of ['', '-wal', '-shm']) rmSync(databaseFile + ending, { force: true })
  const version = random.pick(EARLIER_VERSIONS)
  writeEarlierDatabase(databaseFile, version, Object.fromEntries(rows))
  return { where: `${await killStarts(world, startMs)} starts with a database of version ${version}` }
}

const killInSignIn = async ({ app, browser, call, random }: World): Promise<Killing> => {
  // The sign-in button is needed next, so the user is signed out first and this has to succeed.
  await dataOf(call('auth', 'logout'))
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  const { ended } = await openLink(app, await browser.followPage(app.backend.store.user.name))
  await ended
  await pause(random.below(MAX_SIGN_IN_MS))
  await app.process().kill()
  return { where: 'a sign-in' }
}

const killInSignOut = async ({ app, call, random }: World): Promise<Killing> => {
  // The answer takes 750 ms and the kill comes up to 1500 ms after the request. A kill after 400
  // ms comes before the answer, one after 1100 ms usually behind it.
  const forget = app.backend.faults.plan('POST /api/logout', { delayMs: MAX_SIGN_OUT_MS / 2 })
  // Earlier rounds have signed out too, so only a request beyond this count belongs to this
  // sign-out.
  const before = app.backend.requests.to('POST /api/logout').length
  // The kill can break this call. Its error is caught at once, so that it neither ends the
  // scenario nor goes unhandled.
  const signingOut = call('auth', 'logout').catch(() => undefined)
  await waitFor('the sign-out', () => app.backend.requests.to('POST /api/logout').length > before)
  await pause(random.below(MAX_SIGN_OUT_MS))
  await app.process().kill()
  await signingOut
  forget()
  const findLogins = () => globSync(join(app.userDataFolder, 'mail-credentials/**/*.enc'))
  const check = async () => {
    // The user must stay signed out even if the kill came before the answer. The stored logins may
    // go a little later, so they are waited for.
    ok(!(await call('auth', 'getSession')), 'The user is signed in again')
    await waitFor('the stored mail logins to go', () => findLogins().length === 0)
  }
  return { where: 'a sign-out', check }
}

const killInSaving = async ({ app, call, random }: World): Promise<Killing> => {
  // `stored` is the last confirmed colour and `next` the one being saved. If the kill comes
  // between the two assignments, either may be in the file after the restart.
  let stored = await call('config', 'getAccent')
  let next = stored
  const saveAgainAndAgain = async (): Promise<void> => {
    next = random.pick(ACCENT_COLORS).id
    ok(await call('config', 'setAccent', next))
    stored = next
    return saveAgainAndAgain()
  }
  // The saving has no end of its own. It stops when the kill makes a call fail, and this error is
  // expected.
  const saving = saveAgainAndAgain().catch(() => undefined)
  await pause(random.below(MAX_SAVING_MS))
  await app.process().kill()
  // Both variables are final only after the last call has failed.
  await saving
  const check = async () => {
    const accent = await call('config', 'getAccent')
    ok([stored, next].includes(accent), `${accent} is stored, not ${stored} or ${next}`)
  }
  return { where: 'a save', check }
}

await runScenario({ messagesPerMailbox: 400 }, async world => {
  const { app, clients, random, callMail } = world
  // Only this device has the draft.
  const draft = { subject: 'Nowhere else', body: '<p>Kept</p>', to: [], contentType: 'html' } as const
  const { accountId } = clients.imap
  const { emailId } = await dataOf(callMail('upsertDraft', { ...draft, accountId }))
  await waitForEqualCache(world)
  // An estimate for the first round. Later rounds use the measured duration of the start before
  // them.
  let startMs = 3000
  for (let kill = 1; kill <= KILLS; kill++) {
    // Read while the cache equals the servers, so the lists after the kill can be compared with it
    // exactly.
    const before = await readLists(world)
    const killing = random.pick([killInStart, killInMigration, killInSignIn, killInSignOut, killInSaving])
    const { where, check } = await killing(world, startMs)
    // Must come before the start, which may repair or delete damaged files.
    checkFiles(app.userDataFolder)
    const startedAt = performance.now()
    await app.startAgain()
    startMs = performance.now() - startedAt
    // Runs before the user is signed in again, because the check of a sign-out expects no session.
    await check?.()
    if (!(await world.call('auth', 'getSession'))) await world.signIn()
    // A migration or a new sign-in may leave mail to be loaded, so the lists are compared only
    // once the cache is equal again.
    const outcome = await waitForEqualCache(world)
    deepStrictEqual(await readLists(world), before)
    const opened = await dataOf(callMail('openEmail', { accountId, emailId }))
    // No server could give this draft back, so its text shows that the local data itself has
    // survived.
    deepStrictEqual(opened.email.htmlBody, draft.body)
    console.log(`Kill ${kill}, in ${where}: ${outcome}`)
  }
})
