/*
 * Checks that values read again keep their old objects wherever the content is equal. `toEqual`
 * proves the content, `===` and `toBe` prove which objects were kept. The last test counts
 * property reads instead, as its subject is the work done.
 */
import { expect, test } from 'vitest'
import { keepUnchanged, keepUnchangedFields } from './keep-unchanged.ts'

const row = (id: string, unread = false) => ({ id, unread, to: [{ name: 'Ada' }] })

test('when a list is read again, only changed rows become new objects, wherever they are', () => {
  const before = [row('a'), row('b'), row('c')]
  // Rows are matched by `id`, not by place: b moves from 1 to 0 and stays the same object. c
  // becomes a new record around its old `to`, and d has no earlier row.
  const after = keepUnchanged(before, [row('b'), row('c', true), row('d')])
  expect(after).toEqual([row('b'), row('c', true), row('d')])
  expect([after[0] === before[1], after[1] === before[2], after[1]?.to === before[2]?.to]).toEqual([
    true,
    false,
    true,
  ])
})

test('a field stays the same object for an equal value, but not for a map in another order', () => {
  const createMap = (...ids: string[]) => new Map(ids.map(id => [id, row(id)]))
  const first = { rows: createMap('a', 'b'), ids: new Set(['a']), opened: new Date(0) }
  // The copy leaves `first` with the original objects to compare with.
  const state = keepUnchangedFields({ ...first })
  Object.assign(state, { rows: createMap('a', 'b'), ids: new Set(['a']), opened: new Date(1) })
  expect([state.rows === first.rows, state.ids === first.ids, state.opened]).toEqual([
    true,
    true,
    new Date(1),
  ])

  // The new map follows the new order, yet each value is looked up by its key and kept.
  state.rows = createMap('b', 'a')
  expect([...state.rows]).toEqual([...createMap('b', 'a')])
  expect(state.rows.get('a')).toBe(first.rows.get('a'))
})

test('a record whose only field has another name is another record', () => {
  // Both records have one field, and reading `unread` from the other gives undefined as well. Only
  // the check that the name exists tells them apart.
  const before: Record<string, unknown> = { unread: undefined }
  expect(keepUnchanged(before, { starred: true })).toEqual({ starred: true })
})

test('a value that is shared by many parts is compared once, and stays shared', () => {
  let reads = 0
  const createLines = (unreadId: number) => {
    const messages = Array.from({ length: 50 }, (_, id) => ({
      id,
      get unread() {
        reads += 1
        return id === unreadId
      },
    }))
    return messages.map(({ id }) => ({ id, conversation: { messages } }))
  }
  // Comparing the two message lists takes 98 reads up to message 48, the first that differs.
  // Repeated for each of the 50 lines, that would far exceed the limit of 500.
  const after = keepUnchanged(createLines(48), createLines(49))
  expect(new Set(after.map(({ conversation }) => conversation.messages)).size).toBe(1)
  expect(reads).toBeLessThan(50 * 10)
})
