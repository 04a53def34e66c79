import { expect, test } from 'vitest'
import { createTestClock } from '#tests/support/mailbox/open-sync.ts'
import { MovedIds } from './moved-ids.ts'

const movedTo = (id: string | undefined) => ({ id, folderId: 'Junk', didMove: true })

test('an old id leads through all later moves, for a day', () => {
  const clock = createTestClock()
  const ids = new MovedIds(clock)
  ids.record('a', { kind: 'ok', movedEmail: movedTo('b') })
  ids.record(null, { kind: 'ok', movedThreadEmails: { b: movedTo('c'), untold: movedTo(undefined) } })
  clock.advance(24 * 60 * 60_000)
  expect(['a', 'b', 'untold'].map(id => ids.resolve(id))).toEqual(['c', 'c', 'untold'])
  clock.advance(1)
  expect(ids.resolve('a')).toBe('a')
})

test('beyond 5,000 moves the oldest is forgotten', () => {
  const ids = new MovedIds(createTestClock())
  for (let index = 0; index <= 5000; index++)
    ids.record(`old${index}`, { kind: 'ok', movedEmail: movedTo('new') })
  expect([ids.resolve('old0'), ids.resolve('old1')]).toEqual(['old0', 'new'])
})
