/*
 * Runs folder updates against simulated mail servers and checks which calls share a run, wait for
 * a follow-up, are throttled or fail. Most tests hold a request on the server or swap one method
 * of the mail API, change something while the run is stuck there, and then let it go on. The order
 * of these steps is what they test: the request must have arrived before the account is removed,
 * the mailbox closes or another wake comes. Results, recorded events, request counts and database
 * rows then show what the run has done.
 */
import { describe, expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { CHANGES_ROUTE, LIST_ROUTE, openImapSync, openSync } from '#tests/support/mailbox/open-sync.ts'
import type { UpdateFolderOptions } from './sync-types.ts'

/**
 * Skips the five-second throttle, and queues a run behind the present one where a plain call would
 * join it.
 */
const WAKE = { bypassThrottle: true, rerunAfterInFlight: true }
const HELD_BACK = { ok: true, kind: 'throttled', throttleKind: 'backoff' }
const REMOVED = { ok: false, reason: 'account_removed' }
const ACCOUNT_TABLES = ['emails', 'email_folders', 'folder_cursors', 'account_sync_state']

const openInbox = async (provider: 'gmail' | 'outlook' = 'gmail') => {
  const opened = await openSync({ messagesPerMailbox: 20 })
  const { backend, manager, cache } = opened
  const mailbox = opened.mail.of(provider)
  const { accountId } = mailbox
  const folderId = mailbox.folderId('inbox')
  // Read before any removal, so that addAgain can set the same accounts once more.
  const accounts = manager.mailboxAccounts
  return {
    ...opened,
    mailbox,
    accountId,
    folderId,
    update: (options?: UpdateFolderOptions) => manager.updateFolder(accountId, folderId, options),
    countRequests: (route: typeof LIST_ROUTE | typeof CHANGES_ROUTE) => backend.requests.to(route).length,
    remove(): Promise<void> {
      manager.removeAccount(accountId)
      return cache.removeAccountData(accountId)
    },
    addAgain(): void {
      cache.registerAccount(accountId)
      manager.setMailboxAccounts(accounts)
    },
    /** Holds the next request of the route on the server. */
    hold(route: typeof LIST_ROUTE | typeof CHANGES_ROUTE, answer?: ReturnType<typeof json>) {
      const { promise, resolve } = Promise.withResolvers<void>()
      backend.faults.plan(route, { heldUntil: promise, answer })
      // Waits for one request more than the route has had so far, so earlier requests do not count
      // as the held one.
      return {
        arrived: backend.requests.waitFor(route, backend.requests.to(route).length + 1),
        release: resolve,
      }
    },
  }
}

test('equal calls share one run, and the next five seconds pass without another unless it is asked for', async () => {
  const { update, manager, record, clock, countRequests, accountId, folderId } = await openInbox()
  const started = record('folderSyncStarted')
  const completed = record('folderSyncCompleted')
  // The empty folder ID is turned away before any event, which is why the list of started runs
  // below has a single entry.
  expect(await manager.updateFolder(accountId, '')).toEqual({ ok: false, reason: 'invalid_args' })

  const [first, second] = await Promise.all([update(), update()])
  // Both calls get the very same result object, which proves one shared run and not two equal
  // ones.
  expect(second).toBe(first)
  clock.advance(4999)
  expect(await update()).toEqual({ ok: true, kind: 'throttled', throttleKind: 'recent_pull' })
  expect([countRequests(LIST_ROUTE), countRequests(CHANGES_ROUTE)]).toEqual([1, 0])
  expect(started).toEqual([{ accountId, folderId }])
  expect(completed).toEqual([{ accountId, folderId, ok: true, newThreadCount: expect.any(Number) }])

  // A forced pull notes its end under a key of its own. It does not restart the throttle of normal
  // pulls, so one more millisecond makes 5000 since the first pull, and the next normal call runs.
  expect(await update({ force: true })).toMatchObject({ kind: 'refresh' })
  clock.advance(1)
  expect(await update()).toEqual({ ok: true, kind: 'incremental', changeCount: 0 })
  // In this account the two modes have separate writers, so neither call joins the other.
  const both = await Promise.all([update({ bypassThrottle: true }), update({ force: true })])
  expect(both).toMatchObject([{ kind: 'incremental' }, { kind: 'refresh' }])
})

test.each([
  ['succeeds', undefined],
  ['fails', json({ status: 1, message: 'Refused' }, 400)],
])('three wakes during a run that %s make one follow-up', async (_name, answer) => {
  const { update, hold, countRequests } = await openInbox()
  await update()
  const { arrived, release } = hold(CHANGES_ROUTE, answer)
  const running = update(WAKE)
  await arrived
  const wakes = [update(WAKE), update(WAKE), update(WAKE)]
  release()

  // A set compares objects by identity, so a single entry means that all three wakes got the
  // result of one run.
  const results = new Set(await Promise.all(wakes))
  expect([...results]).toMatchObject([{ ok: true, kind: 'incremental' }])
  expect(results.has(await running)).toBe(false)
  expect((await running).ok).toBe(!answer)
  // One request for the held run and one for the follow-up. The first update used the list route.
  expect(countRequests(CHANGES_ROUTE)).toBe(2)
})

test('listeners may fail, leave, join the run and start the next one', async () => {
  const { update, manager, record, countRequests } = await openInbox()
  const asked: Promise<unknown>[] = []
  const askAgain = () => {
    // Leaves before asking again, or the end of each new run would start yet another.
    manager.off('folderSyncCompleted', askAgain)
    // The finished run is no longer in flight when this event comes, so the call starts a new run.
    // It must bypass the throttle, because the pull has just been noted.
    asked.push(update({ bypassThrottle: true }))
  }
  manager.on('folderSyncStarted', () => {
    // The run is stored as in flight before its first event, so this call joins it. A second list
    // request would show that it had not.
    if (asked.length === 0) asked.push(update())
    throw new Error('Fails at once')
  })
  manager.on('folderSyncCompleted', () => Promise.reject(new Error('Fails later')))
  manager.on('folderSyncCompleted', askAgain)
  const complete = record('complete')

  await update()
  expect(await Promise.all(asked)).toMatchObject([{ kind: 'initial' }, { kind: 'incremental' }])
  expect([countRequests(LIST_ROUTE), complete.length]).toEqual([1, 1])
})

test('a rate limit holds forced background runs back; an outage lasts until the next pull', async () => {
  const { update, backend, gate, clock, accountId, countRequests } = await openInbox()
  backend.faults.plan(LIST_ROUTE, { answer: json({ retry_after_seconds: 90 }, 429) })
  expect(await update()).toEqual({ ok: false, reason: 'throttled' })
  // The 90 seconds of the answer become 90,000 ms on the clock.
  expect(gate.throttledUntil(accountId)).toBe(clock.now() + 90_000)
  // The limit does not stop a pull that is not in the background. It is still the initial one,
  // because the refused request stored no page.
  expect(await update()).toMatchObject({ kind: 'initial' })
  expect(await update({ force: true, background: true })).toEqual({ ok: false, reason: 'throttled' })
  // The refused request and the initial pull make two, so the forced background run never reached
  // the server.
  expect(countRequests(LIST_ROUTE)).toBe(2)

  const endOutage = backend.faults.plan(
    LIST_ROUTE,
    { answer: json({ error_code: 'provider_outage' }, 503) },
    9,
  )
  expect(await update({ force: true })).toEqual({ ok: false, reason: 'provider_outage' })
  expect(gate.isProviderDegraded(accountId)).toBe(true)
  endOutage()
  await update({ force: true })
  expect(gate.isProviderDegraded(accountId)).toBe(false)
})

test('transport failures hold background runs of an IMAP account for longer and longer', async () => {
  const { api, accountId, clock, startManager, record } = await openImapSync()
  let isOffline = true
  const manager = startManager({
    emailApi: {
      ...api,
      listEmails: request => (isOffline ? Promise.reject(connectionLost()) : api.listEmails(request)),
    },
  })
  const completed = record('folderSyncCompleted', manager)
  const update = (folderId = 'INBOX') => manager.updateFolder(accountId, folderId, { background: true })

  // The wait doubles from 30 seconds to 240 and then stays at 300, where doubling would give 480.
  for (const seconds of [30, 60, 120, 240, 300, 300]) {
    expect(await update()).toMatchObject({ ok: false })
    clock.advance(seconds * 1000 - 1)
    // Another folder is held back one millisecond before the end, so the wait belongs to the
    // account and not to the folder that failed.
    expect(await update('Sent')).toEqual(HELD_BACK)
    clock.advance(1)
  }
  await update()
  // The system's clock is set back by an hour.
  clock.advance(-3_600_000)
  // A held-back run would return ok: true. The failure shows that the pull was tried, so a clock
  // set back does not prolong the wait.
  expect(await update()).toMatchObject({ ok: false })
  // Held-back runs do not count as pulls, so no completion event may report success for them
  // either.
  expect(completed.filter(({ ok }) => ok)).toEqual([])

  isOffline = false
  const [forced, normal] = await Promise.all([
    manager.updateFolder(accountId, 'INBOX', { force: true }),
    manager.updateFolder(accountId, 'INBOX'),
  ])
  // Both modes of an IMAP folder share one writer, so the normal call joins the forced run.
  expect(normal).toBe(forced)
  // The successful pull of INBOX has ended the wait of the whole account, so a background pull of
  // another folder runs at once.
  expect(await update('Sent')).toMatchObject({ kind: 'initial' })
})

test.each([
  ['holds none back once there is one again', { background: true }, { ok: false }, { kind: 'initial' }],
  ['is made again if the user waits', { force: true }, { kind: 'initial' }, { kind: 'incremental' }],
])('a pull of an IMAP folder that a lost network has cut off %s', async (_, options, outcome, next) => {
  const { api, accountId, startManager } = await openImapSync()
  const asked = Promise.withResolvers<void>()
  const lost = Promise.withResolvers<never>()
  // The first request takes the promise that will be rejected. Later ones find the list empty and
  // go to the real server.
  const answers = [lost.promise]
  const manager = startManager({
    emailApi: {
      ...api,
      listEmails(request) {
        asked.resolve()
        return answers.pop() ?? api.listEmails(request)
      },
    },
  })
  const running = manager.updateFolder(accountId, 'INBOX', options)
  await asked.promise
  // Must come while the request is still open. After an ordinary failure, the next background run
  // would be held back.
  manager.forgetImapFailures()
  lost.reject(connectionLost())
  expect(await running).toMatchObject(outcome)
  // The background run fails without a second try, so the next pull is the initial one. The forced
  // run pulls again within the same call and gets the first page, which leaves only changes for
  // the next.
  expect(await manager.updateFolder(accountId, 'INBOX', { background: true })).toMatchObject(next)
})

test('an IMAP server whose certificate has expired counts as failing until it has a new one', async () => {
  const { api, accountId, gate, startManager } = await openImapSync()
  let isExpired = true
  const expired = Object.assign(new Error('certificate has expired'), { code: 'CERT_HAS_EXPIRED' })
  const failure = new MailApiError({ code: 'provider_unavailable', message: expired.message, cause: expired })
  const manager = startManager({
    emailApi: {
      ...api,
      listEmails: request => (isExpired ? Promise.reject(failure) : api.listEmails(request)),
    },
  })
  expect(await manager.updateFolder(accountId, 'INBOX', { background: true })).toMatchObject({ ok: false })
  expect(gate.providerHealthSnapshot().degraded).toMatchObject([{ accountId, provider: 'imap' }])
  isExpired = false
  // A held-back run would not count as a recovery, so the empty list below shows that this pull
  // ran, although the test has not advanced the clock.
  await manager.updateFolder(accountId, 'INBOX', { background: true })
  expect(gate.providerHealthSnapshot().degraded).toEqual([])
})

const connectionLost = () => Object.assign(new Error('The connection was reset'), { code: 'ECONNRESET' })

describe.each(['gmail', 'outlook'] as const)('a %s account that is removed', provider => {
  test.each([
    ['its first page', LIST_ROUTE, { isLive: false, force: false }],
    ['a refresh', LIST_ROUTE, { isLive: true, force: true }],
    ['a page of changes', CHANGES_ROUTE, { isLive: true, force: false }],
  ] as const)('during %s leaves nothing, and syncs when it is added again', async (_name, route, given) => {
    const opened = await openInbox(provider)
    const { update, hold, manager, mailbox, accountId, folderId, query, record, clock } = opened
    if (given.isLive) await update()
    // Takes the update past the five-second throttle of the pull before it.
    clock.advance(30_000)
    // Delivered before the request, so that there is new mail which a late write could store or
    // announce.
    const { id } = mailbox.deliver()
    const names = ['newEmails', 'topNPageWritten', 'bootstrapComplete', 'complete', 'bodiesLoaded'] as const
    const events = names.map(name => record(name))
    const { arrived, release } = hold(route)
    const running = update({ force: given.force })
    await arrived
    // Queued behind the held run while the account still exists. Its turn comes after the removal,
    // so it must end without a pull.
    const wake = update({ ...WAKE, force: given.force })

    await opened.remove()
    release()
    expect(await running).toMatchObject({ ok: false })
    expect([await wake, await update()]).toEqual([REMOVED, REMOVED])
    for (const table of ACCOUNT_TABLES) expect(query(`SELECT account_id FROM ${table}`), table).toEqual([])
    expect([events.flat(), manager.state.initialSync.accounts]).toEqual([[], {}])

    opened.addAgain()
    expect(await update()).toMatchObject({ ok: true, kind: 'initial' })
    expect(opened.storedIds(accountId, folderId)).toContain(id)
  })
})

test('an IMAP account that is removed during a page of changes leaves nothing', async () => {
  const opened = await openImapSync()
  const { api, accountId, query } = opened
  const manager = opened.startManager({
    emailApi: {
      ...api,
      async fetchChanges(params) {
        const page = await api.fetchChanges(params)
        // Makes sure that the page holds a message, since an empty one would leave nothing behind
        // in any case.
        expect(page.added).toHaveLength(1)
        // The account goes when the page has been fetched but not yet handed to the run, which is
        // the last moment before its writes.
        manager.removeAccount(accountId)
        await manager.context.cache.removeAccountData(accountId)
        return page
      },
    },
  })
  const announced = opened.record('newEmails', manager)
  await manager.updateFolder(accountId, 'INBOX')
  await (await opened.connectOtherClient()).append('INBOX', plainMessage('Too late'))

  expect(await manager.updateFolder(accountId, 'INBOX', WAKE)).toEqual(REMOVED)
  for (const table of ACCOUNT_TABLES) expect(query(`SELECT account_id FROM ${table}`), table).toEqual([])
  expect([announced, manager.state.initialSync.accounts]).toEqual([[], {}])
})

test('an account that is added again waits neither for its old run nor for its old throttle', async () => {
  const { update, hold, remove, addAgain } = await openInbox()
  await update()
  const { arrived, release } = hold(LIST_ROUTE)
  const old = update({ force: true })
  await arrived
  await remove()
  addAgain()

  // The pull before the removal was just now, so its throttle would still apply if it were not
  // tied to the old account.
  expect(await update()).toMatchObject({ kind: 'initial' })
  // The old forced run is still held on the server. Joining it would block the test here, because
  // the release comes only afterwards.
  expect(await update({ force: true })).toMatchObject({ kind: 'refresh' })
  release()
  expect(await old).toMatchObject({ ok: false })
})

test('a page that arrives after the mailbox has closed is not written', async () => {
  const { update, hold, manager, query } = await openInbox()
  const { arrived, release } = hold(LIST_ROUTE)
  const running = update()
  await arrived
  // The account itself remains, so the run has to notice the closed storage and not a removal.
  manager.destroy()
  release()
  expect(await running).toEqual({ ok: false, reason: 'storage_closed' })
  expect(query('SELECT id FROM emails')).toEqual([])
})
