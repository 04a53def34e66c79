// Starts the application with servers that refuse requests or send invalid answers. No request may count as a
// success, and every list must stay as it was.

import { setTimeout as pause } from 'node:timers/promises'
import { diff } from 'node:util'
import { json, ok, refusal } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/http/endpoints.ts'
import type { Fault } from '#local-backend/http/faults.ts'
import { RECONCILE_FRESH_CACHE_GRACE_MS } from '#main/mail/tuning.ts'
import { waitForEqualCache } from './compare-cache.ts'
import { changeMail, listWatchedFolders, readLists, type WatchedFolder } from './folders.ts'
import { runScenario, type World } from './world.ts'

const MAIL_ROUTES: readonly Endpoint[] = ['GET /api/vu-zodar/{...path}', 'POST /api/vu-zodar/{...path}']
const MAX_SHOWN_CHANGES = 4
const ALL_TIME = { fromDate: '2000-01-01T00:00:00.000Z', toDate: '2100-01-01T00:00:00.000Z' }

/**
 * The faults, each tried in turn. A 404 comes last: it makes the cursors invalid, which would hide the effect
 * of the others.
 */
const FAULTS: Readonly<Record<string, Fault>> = {
  'a success without content': { answer: ok() },
  'lists that are none': { answer: ok({ emails: 'none', changes: null, accounts: {} }) },
  'an empty record': { answer: json({}) },
  'a refusal with status 200': { answer: refusal(200, 'refused') },
  'the page of a hotel network': { answer: { status: 200, body: '<html>Please sign in</html>' } },
  'half an answer': { answer: { status: 200, body: '{"status":0,"emails":[' } },
  'a cut connection': { drop: 'after-effect' },
  'status 500 with empty lists': { answer: json({ status: 0, emails: [], changes: [], accounts: [] }, 500) },
  'status 429': { answer: refusal(429, 'rate_limited') },
  'status 403': { answer: refusal(403, 'forbidden') },
  'status 404': { answer: json({}, 404) },
}

/** Calls every route that a window uses for a folder. Returns the calls that reported a success. */
const askServer = async (
  { callMail, clients }: World,
  { name, client, key }: WatchedFolder,
): Promise<readonly string[]> => {
  const [page, repair, update] = await Promise.all([
    callMail('listFromNetwork', { ...key, limit: 100 }),
    callMail('reconcileViewport', { ...key, ...ALL_TIME }),
    callMail('updateFolder', key),
  ])
  return [
    ...(page.success ? [`${name}: the page counted as loaded`] : []),
    ...(repair.success && repair.data.deleted > 0
      ? [`${name}: a repair removed ${repair.data.deleted}`]
      : []),
    // An unchanged IMAP folder may be complete before the cut.
    ...(update.success && client !== clients.imap ? [`${name}: the sync counted as done`] : []),
  ]
}

/**
 * Restarts the application during the fault and returns what is wrong with these folders. A new process has
 * no back-off, so it sends requests at once.
 */
const findFaults = async (world: World, folders: readonly WatchedFolder[]): Promise<readonly string[]> => {
  const before = await readLists(world, folders)
  await world.app.process().quit()
  await world.app.startAgain()
  await world.callMail('refreshAccounts')
  const claims = await Promise.all(folders.map(folder => askServer(world, folder)))
  const changes = (await readLists(world, folders)).flatMap((list, index) =>
    diff(toLines(before[index]), toLines(list))
      .filter(([operation]) => operation !== 0)
      .slice(0, MAX_SHOWN_CHANGES)
      .map(([operation, line]) => `${list.name} ${operation > 0 ? 'had' : 'has now'} ${line}`),
  )
  return [...claims.flat(), ...changes]
}

const toLines = ({ rows = [], ...counts }: Readonly<{ rows?: readonly object[] }> = {}): string[] =>
  [counts, ...rows].map(value => JSON.stringify(value))

await runScenario({ messagesPerMailbox: 200 }, async world => {
  const { app, clients, imapLine } = world
  const folders = listWatchedFolders(world)
  const backendFolders = folders.filter(({ client }) => client !== clients.imap)
  const imapInbox = folders.filter(
    ({ key }) => key.accountId === clients.imap.accountId && key.folderId === 'INBOX',
  )
  await waitForEqualCache(world)
  // During this time after a sync nothing would be removed, whatever the server answers.
  await pause(RECONCILE_FRESH_CACHE_GRACE_MS)

  let faultCount = 0
  const report = (trouble: string, faults: readonly string[]) => {
    faultCount += faults.length
    console.log([`${trouble}: ${faults.length > 0 ? 'FAILED' : 'withstood'}`, ...faults].join('\n    '))
  }
  for (const [trouble, fault] of Object.entries(FAULTS)) {
    const removers = MAIL_ROUTES.map(route => app.backend.faults.plan(route, fault, Infinity))
    report(trouble, await findFaults(world, backendFolders))
    for (const remove of removers) remove()
  }
  // The line is cut during the handshake, soon after it, and in the middle of a page.
  for (const bytes of [0, 2500, 6000]) {
    imapLine.cutAfter(bytes)
    report(`an IMAP line cut after ${bytes} bytes`, await findFaults(world, imapInbox))
  }
  imapLine.cutAfter(Infinity)

  await app.process().quit()
  await changeMail(world, 30)
  await app.startAgain()
  console.log(`With working servers again: ${await waitForEqualCache(world)}`)
  if (faultCount > 0) throw new Error(`${faultCount} faults`)
})
