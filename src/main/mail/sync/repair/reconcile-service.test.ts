/*
 * Drives a ReconcileService against a test mailbox and judges it by its traces: the listings it
 * asks for, the stamps in reconcile_segments and the summaries it sends out. Each test opens its
 * own mailbox with openRepair. Some intercept the listings to hold, fail or interrupt a pass
 * halfway, and the stamps left behind decide what is due next.
 */
import { expect, test } from 'vitest'
import { openRepair, type Repair } from '#tests/support/mailbox/open-repair.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const HOUR_MS = 3_600_000

/** Adds labels with all five bands, none of them ever compared. */
const addLabels = async ({ mail, service, accountId, daysAgo }: Repair, count: number) => {
  const labels = Array.from({ length: count }, (_, index) => `Label_${10 + index}`)
  for (const id of labels) {
    mail.of('gmail').addFolder({ id, name: id, wellKnownName: null, parentId: null })
    await service.onLoadmoreComplete(accountId, id, daysAgo(100))
  }
  return labels
}

/** Returns "folder/band" of each listing so far. */
const listedSegments = ({ listings, daysAgo }: Repair) =>
  listings.map(({ folderId, afterDate }) => {
    // A listing starts where its band does, so the first limit that its afterDate has not passed
    // names the band: 14 days ago fails for 7 and holds for 14, which gives 1. A missing date
    // gives -1.
    const band = [7, 14, 30, 90, 180].findIndex(days => Date.parse(afterDate ?? '') >= daysAgo(days))
    return `${folderId}/${band}`
  })

const readStamps = ({ query }: Repair) => query('SELECT last_reconciled_at FROM reconcile_segments')

test('ticks work off 40 folders three passes at a time, one of the newest band, and rest in a clean-up', async () => {
  const repair = await openRepair('gmail')
  const { service, manager, listings } = repair
  await addLabels(repair, 40)
  // The clean-up is left running, so that the tick finds the engine busy and returns without a
  // listing.
  const cleanup = manager.cleanup()
  await Promise.all([service.tick(), cleanup])
  expect(listings).toEqual([])

  for (let tick = 0; tick < 40; tick++) {
    await service.tick()
    const newestBands = listedSegments(repair)
      .slice(tick * 3)
      .map(segment => segment.endsWith('/0'))
    expect(newestBands).toEqual([true, false, false])
  }
  // 40 ticks of three passes make 120 listings, and as many different segments prove that none
  // came up twice while others of the 200 still waited.
  expect(new Set(listedSegments(repair)).size).toBe(120)
})

test('after an expired cursor every band is compared once, with one notice for each changed folder', async () => {
  const repair = await openRepair('gmail')
  const { service, manager, accountId, mail, daysAgo } = repair
  await repair.fillInbox()
  const labels = await addLabels(repair, 3)
  await service.tick()
  repair.listings.length = 0
  const mailbox = mail.of('gmail')
  for (const days of [1, 20, 100]) mailbox.deliver({ date: daysAgo(days), folderIds: ['Label_11'] })
  mail.expireCursors()
  // Holds the burst at its first listing, so that the second request and the tick both arrive
  // while it runs.
  const firstListing = Promise.withResolvers<void>()
  repair.interceptListings((params, list) => firstListing.promise.then(() => list(params)))

  await manager.updateFolder(accountId, 'INBOX')
  await waitFor('the burst to begin', () => repair.listings.length > 0)
  // This joins the running burst and returns its promise, so the test can wait for its end. The
  // tick that follows leaves the account out.
  const burst = service.runImmediate(accountId, 'delta_expired')
  await service.tick()
  firstListing.resolve()
  await burst

  expect(listedSegments(repair)).toEqual(labels.flatMap(id => [0, 1, 2, 3, 4].map(band => `${id}/${band}`)))
  // The mails of 1, 20 and 100 days fall in bands 0, 2 and 4, and the burst adds their results up
  // by folder.
  expect(repair.summaries).toEqual([{ accountId, folderId: 'Label_11', added: 3, patched: 0, deleted: 0 }])
})

test.each([
  ['a tick', ({ service }: Repair) => service.tick()],
  ['a burst', ({ service, accountId }: Repair) => service.runImmediate(accountId, 'history_expired')],
])('an account that is removed during %s stays away', async (_name, run) => {
  const repair = await openRepair('gmail')
  const { service, cache, accountId, inboxId, query } = repair
  await repair.server.add('listed', repair.daysAgo(1))
  await service.onBootstrapComplete(accountId, inboxId, null)
  repair.interceptListings(async (params, list) => {
    // The account goes after the server has answered and before the pass gets the page, when a
    // late write would bring its rows back.
    const page = await list(params)
    await cache.removeAccountData(accountId)
    await service.dropForAccount(accountId)
    return page
  })

  await run(repair)
  await service.onBootstrapComplete(accountId, inboxId, null)
  await repair.pass()
  for (const table of ['emails', 'reconcile_segments', 'folder_cursors'])
    expect(query(`SELECT * FROM ${table}`)).toEqual([])
  expect([repair.listings.length, repair.summaries]).toEqual([1, []])
})

test('the start seeds ladders from the cache, none for a group, and runs the newest bands that are due', async () => {
  const repair = await openRepair('gmail')
  const { storage, segmentStore, accountId, query } = repair
  const date = new Date(repair.daysAgo(10)).toISOString()
  await storage.setEmails(
    ['INBOX', 'SENT', 'group-1'].map(folderId => ({ id: folderId, accountId, folderId, date })),
  )
  await segmentStore.upsert(accountId, 'group-2', 0, null)
  await segmentStore.upsert(accountId, 'SENT', 0, new Date(repair.clock.now()).toISOString())

  const service = await repair.startService()
  await service.onBootstrapComplete(accountId, 'group-3', null)
  const ladders = query(`SELECT folder_id || '/' || segment_idx FROM reconcile_segments ORDER BY 1`)
  // Mail ten days old reaches into band 1, hence two bands for each folder. No group is left, not
  // even group-2, which had a segment before the start.
  expect(ladders).toEqual(['INBOX/0', 'INBOX/1', 'SENT/0', 'SENT/1'])
  expect(listedSegments(repair)).toEqual(['INBOX/0'])
})

test('a folder that cannot be resolved is reported once and tried again every hour', async () => {
  const repair = await openRepair('gmail')
  const events: unknown[] = []
  let attempts = 0
  const service = await repair.startService({
    track: (...event) => events.push(event),
    resolveCanonicalFolderId() {
      attempts++
      return null
    },
  })
  await repair.segmentStore.upsert(repair.accountId, 'TRASH', 4, null)
  const attemptsAfter = async (ms: number) => {
    repair.clock.advance(ms)
    await service.tick()
    return attempts
  }

  // The back-off stamps the segment with now minus its interval plus one hour. Exactly an hour
  // later it is overdue by 0, which is not yet due, and one millisecond more makes it 1.
  expect([await attemptsAfter(0), await attemptsAfter(HOUR_MS), await attemptsAfter(1)]).toEqual([1, 1, 2])
  expect(events).toEqual([['mail_ghost_folder_detected', { family: 'unknown', segment_idx: 4 }]])
})

test('a pass that fails stays due after a start and a burst, and waits its interval after a tick', async () => {
  const repair = await openRepair('gmail')
  const { service } = repair
  await service.onBootstrapComplete(repair.accountId, 'INBOX', null)
  repair.interceptListings(() => Promise.reject(new Error('no network')))

  await repair.startService()
  expect([repair.listings.length, readStamps(repair)]).toEqual([1, [null]])
  await service.runImmediate(repair.accountId, 'history_expired')
  expect(readStamps(repair)).toEqual([null])
  // The start and the burst merely log a failure, whereas a tick stamps the segment with its own
  // time, which makes it wait.
  await service.tick()
  expect(readStamps(repair)).toEqual([new Date(repair.clock.now()).toISOString()])
})

test('requests for one segment share a pass, and a disposed service starts none', async () => {
  const { service, pass, listings } = await openRepair('gmail')
  expect(await Promise.all([pass(), pass()])).toEqual([true, true])
  service.dispose()
  expect([await pass(), listings.length]).toEqual([false, 1])
})
