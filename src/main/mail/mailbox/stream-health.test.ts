import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { createImapMailbox, createMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const POLL_ROUTE = 'GET /api/vu-zodar/poll/mail'
const QUICK_HEARTBEATS = { messagesPerMailbox: 20, longPollOptions: { blockMs: 1000 } }
const PULL_THROTTLE_MS = 5000
const TICK_MS = 30_000
const TICKS_IN_FIVE_MINUTES = 10

/** Opens the mailbox and waits for a healthy stream. */
const watchSweeps = async (world: Awaited<ReturnType<typeof createMailbox>>) => {
  await world.open()
  await world.waitForHealthyStream()
  const updateFolder = vi.spyOn(world.stores().syncManager, 'updateFolder')

  /** Returns how often the inbox was pulled since the last call. */
  const countPullsAfter = async (ticks: number, accountId = world.mail.of('gmail').accountId) => {
    for (let tick = 0; tick <= ticks; tick++) {
      if (tick > 0) world.clock.advance(TICK_MS)
      await Promise.all(updateFolder.mock.results.map(({ value }) => value))
      await nextTurn()
    }
    const passes = world.pushed('onFolderSyncCompleted')
    world.pushes.length = 0
    return passes.filter(pass => pass.accountId === accountId && pass.ok).length
  }
  const waitForUnhealthyStream = () =>
    waitFor('the stream to be unhealthy', () => !world.mailbox.lastLongPollHealthy)
  return { countPullsAfter, waitForUnhealthyStream }
}

test('the sweep runs every five minutes beside a healthy stream, and every 30 s without one', async () => {
  const world = await createMailbox(QUICK_HEARTBEATS)
  const { faults } = world.backend
  world.mail.disconnect(world.mail.of('imap').accountId)
  const { countPullsAfter, waitForUnhealthyStream } = await watchSweeps(world)
  expect(await countPullsAfter(TICKS_IN_FIVE_MINUTES - 1)).toBe(0)

  // A failed request is tried again soon, so nothing has to catch up.
  const recovery = Promise.withResolvers<void>()
  faults.plan(POLL_ROUTE, { drop: 'before-effect' })
  faults.plan(POLL_ROUTE, { heldUntil: recovery.promise })
  await waitForUnhealthyStream()
  expect([await countPullsAfter(0), await countPullsAfter(3)]).toEqual([0, 3])

  recovery.resolve()
  await world.waitForHealthyStream()
  expect([await countPullsAfter(TICKS_IN_FIVE_MINUTES - 1), await countPullsAfter(1)]).toEqual([0, 1])

  // When the server has withdrawn the stream, the sweep catches up at once.
  world.clock.advance(PULL_THROTTLE_MS)
  faults.plan(POLL_ROUTE, { answer: json({}, 404) })
  await waitForUnhealthyStream()
  expect([await countPullsAfter(0), await countPullsAfter(3)]).toEqual([1, 3])
})

test('while the stream works, only an IMAP inbox is still polled every 30 s', async () => {
  const world = await createImapMailbox(QUICK_HEARTBEATS)
  // The backend holds each pull of its own IMAP inbox until mail arrives.
  world.mail.disconnect(world.mail.of('imap').accountId)
  const { countPullsAfter } = await watchSweeps(world)
  expect(await countPullsAfter(TICKS_IN_FIVE_MINUTES, world.accountId)).toBe(TICKS_IN_FIVE_MINUTES)
  expect(await countPullsAfter(TICKS_IN_FIVE_MINUTES)).toBe(1)
})
