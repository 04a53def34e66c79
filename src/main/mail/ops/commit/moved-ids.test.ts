/*
 * Checks that old ids lead to the present one and that the map keeps its limit, by filling it
 * through `record` and reading through `resolve`.
 */
import { expect, test } from 'vitest'
import { MovedIds } from './moved-ids.ts'

const movedTo = (id: string | undefined) => ({ id, folderId: 'Junk', didMove: true })

test('an old id leads through all later moves', () => {
  const ids = new MovedIds()
  ids.record('a', { kind: 'ok', movedEmail: movedTo('b') })
  ids.record(null, { kind: 'ok', movedThreadEmails: { b: movedTo('c'), untold: movedTo(undefined) } })
  expect(['a', 'b', 'untold'].map(id => ids.resolve(id))).toEqual(['c', 'c', 'untold'])
})

test('beyond 5,000 moves the oldest is forgotten', () => {
  const ids = new MovedIds()
  // Runs 5,001 times, one more than the limit, so exactly `old0` is dropped.
  for (let index = 0; index <= 5000; index++)
    ids.record(`old${index}`, { kind: 'ok', movedEmail: movedTo('new') })
  expect([ids.resolve('old0'), ids.resolve('old1')]).toEqual(['old0', 'new'])
})
