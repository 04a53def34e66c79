/*
 * Checks which unread counts reach the badges and when the cache is compared with the server
 * again. Each test opens a mailbox through `openBadges`, then reads the listed accounts, the
 * pushed events or the maps in `mailbox.unread`. The last two tests move the clock by hand and
 * call the calibration and the drift check directly.
 */
import { expect, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { findFolderById } from '#shared/mail/folder-tree.ts'
import { COUNTS_ROUTE, openBadges } from '#tests/support/mailbox/open-badges.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { _calibrateFolderCounters } from './calibration.ts'
import { _checkOutlookUnreadDrift } from './inbox-drift.ts'

test('counts that make no sense leave the badges as they are', async () => {
  const { mail, backend, planCounts, refreshCounts, badgeOf, pushed, service } = await openBadges()
  const server = mail.of('outlook')
  const [{ accountId }, folderId] = [server, server.folderId('archive')]
  server.deliver({ folderIds: [folderId] })
  await refreshCounts()
  // The badge stands at 1 here, so a senseless count that was taken for 0 would show as a change.
  const [accounts, pushCount] = [service.listKnownAccounts(), pushed('onAccountsUpdated').length]
  expect(await badgeOf(accountId, folderId)).toBe(1)

  for (const count of [-3, 0.5, 'many', '', null, false, [], {}]) {
    const counts = { [accountId]: { [folderId]: count, unknown: 4 }, stranger: { [folderId]: 9 } }
    planCounts(counts, { [accountId]: Date.now() })
    expect(await refreshCounts(), JSON.stringify(count)).toEqual(accounts)
  }
  backend.faults.plan(COUNTS_ROUTE, { answer: json({}, 500) }, 10)
  await expect(refreshCounts()).rejects.toThrow()
  expect(service.listKnownAccounts()).toEqual(accounts)
  // The number was taken before the loop, so this covers the eight odd answers as well as the
  // failed request.
  expect(pushed('onAccountsUpdated')).toHaveLength(pushCount)
})

test('an account list overtakes counts that are on their way, and gives way to those that have arrived', async () => {
  const { mail, backend, refreshCounts, service, pushed } = await openBadges()
  const server = mail.of('gmail')
  const oldList = service.listKnownAccounts()
  const counted = () => {
    const account = service.listKnownAccounts().find(({ id }) => id === server.accountId)
    return [account?.unreadCount, findFolderById(account, 'INBOX')?.unreadCount]
  }
  server.deliver()
  const answered = Promise.withResolvers<void>()
  const requests = backend.requests.to(COUNTS_ROUTE).length
  backend.faults.plan(COUNTS_ROUTE, { heldUntil: answered.promise })
  const overtaken = refreshCounts()
  // The refresh takes its generation before it asks. Once the request has arrived, the list falls
  // between question and answer; registered earlier, it would overtake nothing.
  await backend.requests.waitFor(COUNTS_ROUTE, requests + 1)
  service.registerAccounts(oldList)
  answered.resolve()
  await overtaken
  expect(counted()).toEqual([0, 0])

  const accounts = await refreshCounts()
  expect(pushed('onAccountsUpdated').at(-1)).toEqual({ accounts })
  // The old list from before the delivery comes again with its 0, but the finished refresh has
  // brought in a 1, which stays.
  service.registerAccounts(oldList)
  expect(counted()).toEqual([1, 1])
})

test('a folder is calibrated once in ten minutes, unless forced or registered anew', async () => {
  const { mail, mailbox, clock, service, stores } = await openBadges()
  // The scheduler's refresh of the accounts would register them again at a moment of its own.
  stores().scheduler.stop()
  const { accountId } = mail.of('gmail')
  const startsRun = async (force = false) => {
    const run = _calibrateFolderCounters(mailbox, accountId, 'SPAM', { force })
    // Read before the await, while a run is still in the map. A finished run must have left it, or
    // the second call would give true.
    const hasStarted = mailbox.unread.calibrationRuns.has(`${accountId}\0SPAM`)
    await run
    return hasStarted
  }
  expect([await startsRun(), await startsRun(), await startsRun(true)]).toEqual([true, false, true])
  clock.advance(600_000)
  expect([await startsRun(), await startsRun()]).toEqual([true, false])
  service.registerAccounts(service.listKnownAccounts())
  expect(await startsRun()).toBe(true)
})

test('an Outlook inbox with too much unread mail is reconciled once for each count of the server', async () => {
  const { mail, mailbox, clock, pull, refreshCounts, stores } = await openBadges()
  const server = mail.of('outlook')
  const [{ accountId }, inboxId] = [server, server.folderId('inbox')]
  const emailIds = [1, 2, 3].map(() => server.deliver().id)
  await pull(accountId, inboxId)
  stores().scheduler.stop()
  if (!mailbox.reconcileService) throw new Error('No mailbox is open')
  // Comparing the folder does nothing here, so that the difference lasts.
  const reconcile = vi.spyOn(mailbox.reconcileService, 'scheduleSegmentReconcile').mockResolvedValue(true)
  const observe = async (serverUnread: number, afterMinutes: number) => {
    clock.advance(afterMinutes * 60_000)
    await _checkOutlookUnreadDrift(
      mailbox,
      accountId,
      inboxId,
      serverUnread,
      mailbox.unreadCountRefreshGeneration,
    )
    return reconcile.mock.calls.length
  }

  for (const id of emailIds.slice(1)) server.withoutEvents(() => server.update(id, { unread: false }))
  await refreshCounts()
  // `installCounts` does not await the drift check, so the refresh can end before the streak is
  // recorded.
  await waitFor('the first observation', () => mailbox.unread.driftStreaks.size === 1)
  // The cache holds 3 unread and the server says 1. The refresh made the first observation; 4
  // minutes later is too soon, at 5 minutes the folder is reconciled, and after that the same
  // count does nothing more.
  expect([await observe(1, 4), await observe(1, 1), await observe(1, 5)]).toEqual([0, 1, 1])
  expect(reconcile).toHaveBeenCalledWith(accountId, inboxId, 0)
  // A count of 0 starts a new streak. The 3 equals the cache and ends it, so the next 0 is a first
  // observation again and only the one after it reconciles.
  expect([await observe(0, 5), await observe(3, 5), await observe(0, 5), await observe(0, 5)]).toEqual([
    1, 1, 1, 2,
  ])
})
