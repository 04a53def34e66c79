import { expect, test } from 'vitest'
import { withMojoDeadline } from './runtime-deadline.ts'

test('a call has its own outcome within the deadline, and fails after it', async () => {
  expect(await withMojoDeadline(Promise.resolve(7), 50, 'read')).toBe(7)
  await expect(withMojoDeadline(Promise.reject(new Error('refused')), 50, 'read')).rejects.toThrow('refused')

  const late = Promise.withResolvers<void>()
  await expect(withMojoDeadline(late.promise, 10, 'read')).rejects.toThrow('read timed out after 10ms')
  // Would end this test run if nobody took the failure.
  late.reject(new Error('too late'))
  await new Promise(resolve => setTimeout(resolve))
})
