import { expect, test } from 'vitest'
import { answer, fail } from './envelope.ts'

test('a success always carries data', async () => {
  expect(await answer(() => {})).toEqual({ success: true, data: true })
  expect(await answer(async () => null)).toEqual({ success: true, data: null })
  expect(await answer(() => '')).toEqual({ success: true, data: '' })
})

test('whatever is thrown becomes a message, and nothing else of it crosses', () => {
  const cases: [thrown: unknown, message: string][] = [
    [Object.assign(new Error('invalid_args'), { code: 'E1', secret: 'x' }), 'invalid_args'],
    ['cancelled', 'cancelled'],
    [undefined, 'undefined'],
    [Object.create(null), 'unknown error'],
  ]
  for (const [thrown, message] of cases) {
    expect(fail(thrown)).toStrictEqual({ success: false, error: { message } })
  }
})
