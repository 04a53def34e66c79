// Kills the application at random points of a first sync and of later changes. After each start the cache must come to
// equal the servers.

import { deepStrictEqual } from 'node:assert'
import { rmSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { waitForEqualCache } from './compare-cache.ts'
import { changeMail, listWatchedFolders, loadOlderPage, updateFolders } from './folders.ts'
import { runScenario, type World } from './world.ts'

const KILLS = Number(process.env.SOAK_KILLS ?? 30)
const FIRST_SYNC_EVERY = 3
/** Without a database the application learns of its mailboxes here, and syncs nothing before. */
const ACCOUNTS_ROUTE = 'GET /api/vu-zodar/mailbox/accounts'

/** Ends where the first sync begins. */
const startWithoutCache = async ({ app, databaseFile, callMail }: World): Promise<void> => {
  await app.process().quit()
  for (const ending of ['', '-wal', '-shm']) rmSync(databaseFile + ending, { force: true })
  const windowIsUp = Promise.withResolvers<void>()
  const endHold = app.backend.faults.plan(ACCOUNTS_ROUTE, { heldUntil: windowIsUp.promise }, Infinity)
  await app.startAgain()
  endHold()
  windowIsUp.resolve()
  await callMail('listAccounts')
}

const browse = async (world: World): Promise<void> => {
  await updateFolders(world)
  for (const folder of listWatchedFolders(world))
    if (world.random.chance(0.3)) await loadOlderPage(world, folder)
}

const measureMs = async (work: Promise<unknown>): Promise<number> => {
  const startMs = performance.now()
  await work
  return performance.now() - startMs
}

/** Answers whether the application was still at work. */
const killWhileBrowsing = async (world: World, delayMs: number): Promise<boolean> => {
  let isAtWork = true
  const browsing = browse(world).then(() => {
    isAtWork = false
  })
  const killing = pause(delayMs).then(async () => {
    const wasAtWork = isAtWork
    await world.app.process().kill()
    return wasAtWork
  })
  // The window's calls fail when it dies.
  await Promise.all([Promise.allSettled([browsing]), changeMail(world, 30), killing])
  return killing
}

await runScenario({ messagesPerMailbox: 400 }, async world => {
  const { app, random, query } = world
  await startWithoutCache(world)
  const firstSyncMs = await measureMs(browse(world))
  console.log(`Undisturbed: ${await waitForEqualCache(world)}`)

  let killsAtWork = 0
  for (let kill = 1; kill <= KILLS; kill++) {
    const isFirstSync = kill % FIRST_SYNC_EVERY === 1
    if (isFirstSync) await startWithoutCache(world)
    else if (kill % FIRST_SYNC_EVERY === 2) {
      // A new process has a backlog to follow, and no folder that it has just pulled.
      await app.process().quit()
      await changeMail(world, 60)
      await app.startAgain()
    }
    const delayMs = random.below(isFirstSync ? firstSyncMs : firstSyncMs / 2)
    if (await killWhileBrowsing(world, delayMs)) killsAtWork++
    await changeMail(world, 15)
    await app.startAgain()
    const outcome = await waitForEqualCache(world)
    deepStrictEqual(query<{ integrity_check: string }>('PRAGMA integrity_check')[0]?.integrity_check, 'ok')
    console.log(
      `Kill ${kill}, ${delayMs} ms into ${isFirstSync ? 'a first sync' : 'later changes'}: ${outcome}`,
    )
  }
  console.log(`${killsAtWork} of ${KILLS} kills came while the window waited for a sync or a page.`)
})
