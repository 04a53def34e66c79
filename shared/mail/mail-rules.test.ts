/*
 * Runs the shared cases in this thread, then compares them with what a worker thread posts back.
 */
import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { expect, test } from 'vitest'
import { mailRuleCases } from '#tests/support/mail-rules/all-cases.ts'

test.each(Object.entries(mailRuleCases))('%s', (_name, [answer, expected]) => {
  expect(answer).toEqual(expected)
})

test('a worker thread gets the same results', async () => {
  const worker = new Worker(new URL('../../tests/support/mail-rules/worker.ts', import.meta.url))
  const [answers] = await once(worker, 'message')
  // The message must equal the whole table, expected values included.
  expect(answers).toEqual(mailRuleCases)
  await worker.terminate()
})
