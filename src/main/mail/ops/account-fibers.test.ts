/*
 * Runs an account's worker against a test backend and checks what leaves, what stays and what is
 * reported when the cache, the database, the server or the timers let it down. `openQueue` joins
 * the backend, an opened queue and the Outlook account. The tests enqueue changes and follow them
 * through the status counts, the requests and the log lines.
 */
import { expect, test } from 'vitest'
import { changeIn, sendFrom } from '#tests/support/mailbox/mailbox-changes.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { fakeOpsCache } from '#tests/support/queue/fake-ops-cache.ts'
import { OPS_USER, openOps } from '#tests/support/queue/open-ops.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const SEND = 'POST /api/vu-zodar/emails/send'

const openQueue = async (options: Parameters<typeof openOps>[0] = {}) => {
  const { api, backend, mail } = await openMailApi({ messagesPerMailbox: 20 })
  return { ...(await openOps({ api, ...options })), backend, box: mail.of('outlook') }
}

test('a cache that throws does not undo a success, and the change leaves once', async () => {
  const fail = () => {
    throw new Error('the mailbox is closed')
  }
  const { cache, hooks } = fakeOpsCache()
  const unreadCorrections = { ...hooks, holdCommit: fail, releaseCommit: fail }
  const { run, box, backend, heard, storage } = await openQueue({ cache: { ...cache, unreadCorrections } })
  await run(changeIn(box, 'archive', {}), changeIn(box, 'mark-spam', {}), sendFrom(box))
  await waitFor('the report', () => heard.successes[0])
  expect(await storage.countByStatus()).toMatchObject({ confirmed: 3, queued: 0 })
  // One request for each change: an error in the cache must not count as a failed attempt, which
  // would send the mail again.
  expect(backend.requests.all).toHaveLength(3)
})

test('an account whose changes could not be cleared gets no worker until a later removal, which tells what is unsent', async () => {
  const { ops, enqueue, run, wake, box, database, storage, logLines, untilCount, heard } = await openQueue()
  const forgotten = changeIn(box, 'star', { isStarred: true })
  await enqueue(forgotten)
  await enqueue(sendFrom(box))
  // This send has an attempt behind it that ended in a time-out. It may have left, so the
  // disconnect reports it as `send_outcome_unknown`, and the untried send without a code.
  await storage.reschedule(await enqueue(sendFrom(box)), null, 0, 'time-out', true)
  database.valuesOf(
    OPS_USER,
    `CREATE TRIGGER refuse BEFORE DELETE ON op_queue BEGIN SELECT raise(FAIL, 'full'); END`,
  )
  // The trigger makes the quarantine fail, so the account stays in `pendingDisconnects` and
  // `ensureFiberFor` only notes the start of a worker.
  await expect(ops.disconnectAccount(box.accountId)).rejects.toThrow('full')
  wake(box.accountId)
  expect(logLines.join()).not.toContain('Fiber started')

  database.valuesOf(OPS_USER, 'DROP TRIGGER refuse')
  expect(heard.failures).toEqual([])
  await ops.disconnectAccount(box.accountId)
  const sendFailures = [{ subject: 'Plans', code: undefined }, { code: 'send_outcome_unknown' }]
  expect(heard.failures).toMatchObject([{ accountId: box.accountId, sendFailures }])
  await run(changeIn(box, 'archive', {}))
  await untilCount('confirmed', 1)
  // The star was set aside by the disconnect, so the new worker sends the archive change alone.
  expect(box.find(forgotten.emailId)?.starred).toBe(false)
})

test('a recovery stops waiting for a send that hangs, and the worker continues afterwards', async () => {
  const clock = manualClock()
  const { ops, run, box, backend, storage, storageCalls, logLines } = await openQueue({ clock })
  const answer = Promise.withResolvers<void>()
  backend.faults.plan(SEND, { heldUntil: answer.promise })
  await run(sendFrom(box), changeIn(box, 'archive', {}))
  await clock.advance(0)
  await backend.requests.waitFor(SEND)
  const recovering = ops.recoverAfterRestart()
  await clock.advance(3 * 65_000)
  await recovering
  expect(logLines.filter(line => line.includes('timed out waiting for active send'))).toHaveLength(3)
  // The hanging send stays running: queued again, it could reach the recipient twice. The archive
  // change waits behind it.
  expect(await storage.countByStatus()).toMatchObject({ running: 1, queued: 1 })

  answer.resolve()
  // The manual clock moves only when it is advanced, so the timer of the next pass must be armed
  // first.
  await waitFor('the next pass', () => clock.armedDelays().includes(0))
  await clock.advance(0)
  await waitFor('the end of the pass', () => storageCalls.includes('nextDeadlineAt'))
  expect(await storage.countByStatus()).toMatchObject({ confirmed: 2 })
})

test('what has become due while the computer slept leaves when it wakes', async () => {
  const { ops, enqueue, wake, box, database, storage, storageCalls, untilCount } = await openQueue()
  await enqueue(changeIn(box, 'archive', {}, { initialNextRetryAt: Date.now() + 60_000 }))
  wake(box.accountId)
  await waitFor('the end of the pass', () => storageCalls.includes('nextDeadlineAt'))
  await storage.countByStatus()
  // Changed only after the pass has asked for its next deadline, or that pass could send it
  // itself. The worker still goes by the old deadline, a minute ahead, until the call below wakes
  // it.
  database.valuesOf(OPS_USER, 'UPDATE op_queue SET next_retry_at = 1')
  await ops.retryAwaitedServers()
  await untilCount('confirmed', 1)
})
