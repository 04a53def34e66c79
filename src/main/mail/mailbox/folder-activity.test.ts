/*
 * Checks that a list request which the backend holds open keeps no other pull waiting. Both tests
 * bring the inbox into that state through letBackendWait, which moves the simulated clock, and
 * then measure a pull in real time. The limit is 20 s, below the 25 s that the backend may hold a
 * request, so a pull that queued behind a held one could exceed it.
 */
import { expect, test } from 'vitest'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { kickoffAggregateSync } from './lists/all-accounts.ts'

/**
 * Opens an IMAP account that the backend watches: it holds a request for the inbox until something is new, 25 s at
 * most.
 */
const openWatchedInbox = async () => {
  const world = await openMailbox({ messagesPerMailbox: 5, longPollOptions: { enabled: false } })
  const { mail, service, clock, backend } = world
  const imap = mail.of('imap')
  const { accountId } = imap
  const refresh = () => service.updateFolderManual(accountId, service.getInboxFolderId(accountId))
  await refresh()
  // Counts the list requests that carry wait_ms. Object() turns a null body into an empty object,
  // because Object.hasOwn throws on null.
  const countHeld = () =>
    backend.requests.to(LIST_ROUTE).filter(request => Object.hasOwn(Object(request.json()), 'wait_ms')).length
  return {
    ...world,
    imap,
    refresh,
    async letBackendWait(): Promise<void> {
      // Read before the clock moves, so that a request held earlier does not pass for the new one.
      const before = countHeld()
      clock.advance(30_000)
      await waitFor('the backend to wait', () => countHeld() > before)
    },
  }
}

test('an IMAP inbox that the backend watches does not load for ever, and a refresh ends at once', async () => {
  const { mailbox, imap, refresh, letBackendWait, pushed } = await openWatchedInbox()
  const count = (name: 'onFolderSyncStarted' | 'onFolderSyncCompleted') =>
    pushed(name).filter(folder => folder.accountId === imap.accountId).length

  await letBackendWait()
  // The request still held must not show as loading: each start reported so far has its
  // completion.
  expect(count('onFolderSyncStarted')).toBe(count('onFolderSyncCompleted'))
  const start = performance.now()
  await kickoffAggregateSync(mailbox, { folderKey: 'inbox' })
  await refresh()
  await letBackendWait()
  await kickoffAggregateSync(mailbox, { folderKey: 'inbox', force: true })
  expect(performance.now() - start).toBeLessThan(20_000)
})

test.each(['new mail', 'a refresh'])(
  'once the network is back, %s waits for no request that was lost with it',
  async wanted => {
    const { backend, imap, refresh, letBackendWait, query, stores } = await openWatchedInbox()
    // This promise never settles, so a request caught by it is not answered by waiting longer.
    const repair = backend.faults.plan(LIST_ROUTE, { heldUntil: new Promise(() => undefined) }, Infinity)
    await letBackendWait()
    repair()
    const start = performance.now()
    for (const isOnline of [false, true]) stores().opsService.reportNavigator(isOnline)
    if (wanted === 'a refresh') await refresh()
    else {
      imap.deliver({ subject: 'After the outage', attachments: [] })
      await waitFor('it', () => query("SELECT 1 FROM emails WHERE subject = 'After the outage'")[0])
    }
    expect(performance.now() - start).toBeLessThan(20_000)
  },
)
