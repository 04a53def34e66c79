/*
 * Checks that a result or an error in time is passed on unchanged, and that a late failure stays
 * handled.
 */
import { expect, test } from 'vitest'
import { withMojoDeadline } from './runtime-deadline.ts'

test('a call returns its own result within the deadline, and fails after it', async () => {
  expect(await withMojoDeadline(Promise.resolve(7), 50, 'read')).toBe(7)
  await expect(withMojoDeadline(Promise.reject(new Error('refused')), 50, 'read')).rejects.toThrow('refused')

  const late = Promise.withResolvers<void>()
  await expect(withMojoDeadline(late.promise, 10, 'read')).rejects.toThrow('read timed out after 10ms')
  // An unhandled rejection would end this test run.
  late.reject(new Error('too late'))
  // Gives Node a turn of the event loop in which it would report the rejection.
  await new Promise(resolve => setTimeout(resolve))
})
