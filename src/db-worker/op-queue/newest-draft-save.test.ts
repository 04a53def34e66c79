/*
 * Checks that a draft save overtaken while it was running leaves nothing to retry, and that other
 * rows stay.
 */
import { expect, test } from 'vitest'
import { composeData } from '#tests/support/compose-data.ts'
import { change, openOpQueue } from '#tests/support/queue/open-op-queue.ts'

test('a save that fails after a newer one was queued is not tried again', () => {
  const { queue } = openOpQueue()
  const apply = { composeData: composeData() }
  const save = (emailId: string) =>
    queue.enqueueDraftSave({ accountId: 'a', emailId, opType: 'draft-upsert', apply }).opId
  const others = [save('another draft'), queue.enqueue(change('send', apply)).opId]
  const older = save('m')
  queue.markRunning(older)
  const newer = save('m')
  // The second save has already deleted this row although it was running, so there is nothing left
  // to put back.
  queue.reschedule(older, null, 1, 'failed')
  expect(queue.listOutbox().map(({ id }) => id)).toEqual([...others, newer])
})
