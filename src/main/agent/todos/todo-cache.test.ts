/*
 * Checks on real files in a temporary folder that cached to-dos belong to one user and survive a
 * new sign-in, and that stored content is checked before it is used.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { NativeAgentTodosCache } from './todo-cache.ts'
import { normalizeTodos } from './todo-records.ts'

const NOTHING = {
  todos: [],
  source: 'empty',
  snapshotVersion: '',
  todoCount: 0,
  taxonomy: null,
  fetchedAt: null,
}
/**
 * The count differs from the length of the list on purpose: 9 has to come back from the file, not
 * 1.
 */
const answer = { todos: [{ id: 'a', text: 'Reply to Ada' }], snapshot_version: '7', todo_count: 9 }
const snapshot = normalizeTodos(answer, { isWait: false, taxonomy: null })

test('the to-dos of a user are there again at the next sign-in, and nobody else gets them', async () => {
  const folder = temporaryFolder()
  const cache = new NativeAgentTodosCache(folder)
  cache.openForUser('ada@example.com')
  await cache.write(snapshot, 5)
  cache.close()
  // Nobody is signed in here, so this empty list must be dropped. If it were stored for the last
  // user, the read after the next sign-in would find no to-dos.
  await cache.write({ ...snapshot, todos: [] }, 6)
  expect(await cache.read()).toEqual(NOTHING)
  cache.openForUser('grace@example.com')
  expect(await cache.read()).toEqual(NOTHING)
  cache.openForUser('ada@example.com')
  const { changed: _, ...kept } = snapshot
  expect(await cache.read()).toEqual({ ...kept, fetchedAt: 5 })
  const [name = ''] = readdirSync(join(folder, 'agent-todos'))
  const stored = JSON.parse(readFileSync(join(folder, 'agent-todos', name), 'utf8')) as object
  expect(Object.keys(stored).join()).toBe('schema,fetchedAt,source,snapshotVersion,todoCount,taxonomy,todos')
})

test('a file of another form is ignored, and missing fields of an older one are filled in', async () => {
  const folder = temporaryFolder()
  const cache = new NativeAgentTodosCache(folder)
  cache.openForUser('ada')
  // Nothing has been written yet, so the folder has to be made by hand before a file can be put
  // there.
  mkdirSync(join(folder, 'agent-todos'))
  const whole = { schema: 1, fetchedAt: 5, todos: [{ id: 'a' }] }
  const read = (content: object) => {
    writeFileSync(join(folder, 'agent-todos', 'ada.json'), JSON.stringify(content))
    return cache.read()
  }
  for (const broken of [{ schema: 2 }, { fetchedAt: '5' }, { todos: {} }])
    expect(await read({ ...whole, ...broken }), JSON.stringify(broken)).toEqual(NOTHING)
  // Without a stored count, the length of the list is used: one to-do gives 1.
  expect(await read(whole)).toEqual({ ...NOTHING, todos: [{ id: 'a' }], todoCount: 1, fetchedAt: 5 })
})
