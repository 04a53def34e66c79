/*
 * Checks that `quiesceDeletes` blocks new saves of a draft immediately and ends only after the
 * saves already running.
 */
import { expect, test } from 'vitest'
import { clearDeleting, isDeleting, quiesceDeletes, startSave } from './draft-coordination.ts'

test('a deletion stops further saves at once and waits for all running ones, also for one that fails', async () => {
  const [older, newer] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  startSave('draft', older.promise)
  startSave('draft', newer.promise)
  // This save never ends, so the test would hang if the deletion waited for drafts it was not
  // given.
  startSave('other', new Promise(() => {}))
  let isQuiet = false
  const quiet = quiesceDeletes(['draft', '', 'unsaved']).then(() => {
    isQuiet = true
  })
  expect(['draft', 'unsaved', 'other', ''].map(isDeleting)).toEqual([true, true, false, false])

  newer.resolve()
  // A timer runs after the pending promise callbacks, so a premature end would show by now.
  await new Promise(resolve => setTimeout(resolve))
  expect(isQuiet).toBe(false)
  older.reject(new Error('offline'))
  await quiet
  clearDeleting('draft')
  expect(isDeleting('draft')).toBe(false)
})
