// Kills the application at random points of a first sync and of later changes. After each start the cache
// must become equal to the servers again.

import { deepStrictEqual } from 'node:assert'
import { rmSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { waitForEqualCache } from './compare-cache.ts'
import { changeMail, listWatchedFolders, loadOlderPage, readCursor, updateFolders } from './folders.ts'
import { runScenario, type World } from './world.ts'

const KILLS = Number(process.env.SOAK_KILLS ?? 30)
const FIRST_SYNC_EVERY = 3
const LOOK_PAUSE_MS = 10
const MAX_DELAY_MS = 40
/** The least number of requests that visiting all folders causes. */
const REQUESTS_OF_A_VISIT = 8
/** The route that lists the mailboxes. Without a database, no sync begins before its answer. */
const ACCOUNTS_ROUTE = 'GET /api/vu-zodar/mailbox/accounts'

/** Deletes the cache and starts the application. Returns when the first sync begins. */
const startWithoutCache = async ({ app, databaseFile, callMail }: World): Promise<void> => {
  await app.process().quit()
  for (const ending of ['', '-wal', '-shm']) rmSync(databaseFile + ending, { force: true })
  const windowIsUp = Promise.withResolvers<void>()
  const endHold = app.backend.faults.plan(ACCOUNTS_ROUTE, { heldUntil: windowIsUp.promise }, Infinity)
  await app.startAgain()
  await app.page().waitForLoadState()
  endHold()
  windowIsUp.resolve()
  await callMail('listAccounts')
}

const browse = async (world: World): Promise<void> => {
  await updateFolders(world)
  for (const folder of listWatchedFolders(world))
    if (world.random.chance(0.3)) await loadOlderPage(world, folder)
}

const countCached = ({ query }: World): number =>
  query<{ count: number }>('SELECT count(*) AS count FROM emails')[0]?.count ?? 0

const countRequests = ({ app }: World): number => app.backend.requests.all.length

/**
 * Kills the application while folders are visited, as soon as `isDue`. The moment depends on the progress,
 * because the duration of a sync depends on the machine's load. Returns whether the application was still
 * working.
 */
const killWhileBrowsing = async (world: World, isDue: () => boolean): Promise<boolean> => {
  const delayMs = world.random.below(MAX_DELAY_MS)
  let isAtWork = true
  // The calls of the window fail when the application is killed.
  const browsing = Promise.allSettled([browse(world)]).then(() => {
    isAtWork = false
  })
  const kill = async () => {
    while (isAtWork && !isDue()) await pause(LOOK_PAUSE_MS)
    await pause(delayMs)
    const wasAtWork = isAtWork
    await world.app.process().kill()
    return wasAtWork
  }
  const [wasAtWork] = await Promise.all([kill(), browsing, changeMail(world, 30)])
  return wasAtWork
}

await runScenario({ messagesPerMailbox: 400 }, async world => {
  const { app, random, query } = world
  await startWithoutCache(world)
  await updateFolders(world)
  let firstSyncCount = countCached(world)
  console.log(`Without kills: ${await waitForEqualCache(world)}`)

  let killsAtWork = 0
  for (let kill = 1; kill <= KILLS; ) {
    const isFirstSync = kill % FIRST_SYNC_EVERY === 1
    if (isFirstSync) await startWithoutCache(world)
    else if (kill % FIRST_SYNC_EVERY === 2) {
      // After a restart the application has missed changes to catch up with, and no folder counts as just
      // synced.
      await app.process().quit()
      await changeMail(world, 60)
      await app.startAgain()
    }
    const readProgress = isFirstSync ? countCached : countRequests
    const dueAt = isFirstSync
      ? random.below(firstSyncCount)
      : countRequests(world) + random.below(REQUESTS_OF_A_VISIT)
    const wasAtWork = await killWhileBrowsing(world, () => readProgress(world) >= dueAt)
    const unsynced = listWatchedFolders(world).filter(folder => !readCursor(world, folder))
    const point = isFirstSync
      ? `a first sync, with ${countCached(world)} messages cached and ${unsynced.length} folders to go`
      : 'later changes'
    await changeMail(world, 15)
    await app.startAgain()
    const outcome = await waitForEqualCache(world)
    deepStrictEqual(query<{ integrity_check: string }>('PRAGMA integrity_check')[0]?.integrity_check, 'ok')
    const isLate = isFirstSync && unsynced.length === 0
    console.log(`Kill ${kill}, in ${point}${isLate ? ' (too late, to be repeated)' : ''}: ${outcome}`)
    if (isLate) {
      firstSyncCount = Math.floor(firstSyncCount * 0.8)
      continue
    }
    if (wasAtWork) killsAtWork++
    kill++
  }
  console.log(`${killsAtWork} of ${KILLS} kills happened while the window waited for a sync or a page.`)
})
