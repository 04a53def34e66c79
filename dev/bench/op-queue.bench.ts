// Measures the queue of waiting changes in a large mailbox, compared with bare reads of its rows.

import { closeAll } from '#tests/support/after-use.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { change, openOpQueue } from '#tests/support/queue/open-op-queue.ts'
import { compare } from './compare.ts'

const { queue, store, clock } = openOpQueue()

// Fills 100,000 messages in one transaction. Every tenth is unread, and the integer division puts
// two neighbours in a conversation, such as m2 and m3 in t1. All have the same date, so the row
// number serves as `date_ts` to keep the order definite.
store.connection.exec(`
  BEGIN;
  WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 100000)
  INSERT INTO emails (id, account_id, thread_id, date, unread)
  SELECT 'm' || n, 'a', 't' || (n / 2), '2026-01-01T00:00:00.000Z', n % 10 = 0 FROM numbers;
  INSERT INTO email_folders (email_id, account_id, folder_id, date_ts) SELECT id, 'a', 'INBOX', rowid FROM emails;
  COMMIT`)

const ROUNDS = 200

/**
 * One call is too short to time well, so 200 are averaged: 30 ms in total gives 0.15 ms. The
 * result of `work` is not awaited, so it must do its work synchronously.
 */
const timeOf = (work: () => unknown) => async (): Promise<number> => {
  const start = performance.now()
  for (let round = 0; round < ROUNDS; round++) work()
  return (performance.now() - start) / ROUNDS
}

/**
 * The ids m0 to m343 in steps of seven are among those that get a star below, so each of the 50
 * has a waiting change. Kept as JSON for the bare statement; the queue's side parses it in every
 * round, which counts towards its time.
 */
const page = JSON.stringify(Array.from({ length: 50 }, (_, n) => `m${n * 7}`))
const barePick = store.connection.prepare(`
  SELECT * FROM op_queue WHERE account_id = 'a' AND status = 'queued' AND op_type = 'star' ORDER BY created_at LIMIT 20`)
const bareOverlay = store.connection.prepare(`
  SELECT email_id, op_type, payload_json FROM op_queue
  WHERE account_id = 'a' AND email_id IN (SELECT value FROM json_each(?))`)

const report = async (beside: string): Promise<void> => {
  await compare(
    `Picking what is next${beside}`,
    timeOf(() => queue.pickReadyWindow('a')),
    'a bare read',
    timeOf(() => barePick.all()),
  )
  await compare(
    `The changes of 50 messages${beside}`,
    timeOf(() => queue.computeMetadataOverlayBatch(JSON.parse(page), 'a')),
    'a bare read',
    timeOf(() => bareOverlay.all(page)),
  )
}

try {
  const message = composeData({ body: 'x'.repeat(2_000_000) })
  // The messages are due 10,000 ms ahead and the clock moves on by just one, so they stay held
  // throughout the first report.
  const sends = Array.from({ length: 10 }, () =>
    queue.enqueue(change('send', { composeData: message }, { initialNextRetryAt: clock.now + 10_000 })),
  )
  clock.now++
  for (let n = 0; n < 5000; n++) queue.enqueue(change('star', { isStarred: true }, { emailId: `m${n * 7}` }))
  await report(' behind ten held messages of 2 MB')
  // The second report has the same 5,000 stars without the large messages, so the difference
  // between the two shows what the held ones cost.
  for (const { opId } of sends) queue.remove(opId)
  await report('')
} finally {
  await closeAll()
}
