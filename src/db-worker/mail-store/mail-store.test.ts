/*
 * Runs the store on real files in a temporary folder and checks what happens when the open file
 * changes. Two small sets of operations, `contacts` and `timers`, stand for the real ones and are
 * joined on the store's context. They are joined once and then used across several openings, so
 * they must follow the file that is open.
 */
import { DatabaseSync } from 'node:sqlite'
import { beforeEach, expect, expectTypeOf, test, vi } from 'vitest'
import type { RemoteStore } from '#main/mail/database/store-proxies.ts'
import { joinOperations } from '#shared/join-operations.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { StoreContext } from './core/store-context.ts'
import { checkpoint } from './file/checkpoint.ts'
import { SQLiteStorage } from './mail-store.ts'

/**
 * This function is also the key to the memory: passing the same one again returns the same object
 * as long as the file stays open.
 */
const newTally = () => ({ calls: 0 })

const contacts = (store: StoreContext) => ({
  countContacts(): number {
    store.memory(newTally).calls++
    return store.count('SELECT count(*) AS count FROM contacts')
  },
  countCalls: () => store.memory(newTally).calls,
})

const timers = (store: StoreContext) => ({ later: (ms: number, work: () => void) => store.later(ms, work) })

let storage: SQLiteStorage

beforeEach(() => {
  const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() }
  storage = new SQLiteStorage({ baseDir: temporaryFolder(), log, emailsWritten: () => {} })
  afterUse(() => storage.close())
})

test('the operations of all files work on the file that is open', () => {
  const { countContacts, countCalls } = joinOperations({ contacts, timers })(storage.context)
  expect(countContacts).toThrow('No database is open')
  storage.open('ada')
  storage.handle?.exec(`INSERT INTO contacts (email_lower) VALUES ('bob@post.example')`)
  expect([countContacts(), countContacts(), countCalls()]).toEqual([1, 1, 2])
  // Neither the contact nor the tally of the first user may show up here.
  storage.open('eve')
  expect([countContacts(), countCalls()]).toEqual([0, 1])
  storage.close()
  expect(countContacts).toThrow('No database is open')
  // Without a name, the last user's file is opened again. It is eve's, which has no contacts, and
  // its tally starts anew.
  storage.open()
  expect([countContacts(), countCalls()]).toEqual([0, 1])
})

test('delayed work does not run on a closed file', async () => {
  const { later } = joinOperations({ timers })(storage.context)
  const ran: string[] = []
  storage.open('ada')
  // Due before the other timer, so it would be first in `ran` if it survived the change of file.
  later(1, () => ran.push('ada'))
  storage.open('eve')
  later(5, () => ran.push('eve'))
  await waitFor('the timer', () => ran.length > 0)
  expect(ran).toEqual(['eve'])
})

test('a long read by somebody else blocks neither the checkpoint nor closing', () => {
  const start = performance.now()
  storage.open('ada')
  const path = storage.handle?.location() ?? ''
  using reader = new DatabaseSync(path, { readOnly: true })
  // The open transaction keeps its snapshot, so the journal cannot be emptied completely while the
  // reader lives.
  reader.exec('BEGIN; SELECT * FROM contacts')
  storage.handle?.exec(`INSERT INTO contacts (email_lower) VALUES ('bob@post.example')`)
  checkpoint(storage.context).checkpoint()
  storage.close()
  // Each of them would have waited for 5 s.
  expect(performance.now() - start).toBeLessThan(5_000)
  storage.open('ada')
  // The row was written while the reader held its snapshot, and has to survive the closing all the
  // same.
  expect(storage.context.count('SELECT count(*) AS count FROM contacts')).toBe(1)
})

test('the types of the proxy follow from the files, and each name exists once', () => {
  // Only the return type is used. The function is never called.
  const join = () => joinOperations({ contacts, timers })(storage.context)
  expectTypeOf<RemoteStore<ReturnType<typeof join>>['countContacts']>().toEqualTypeOf<() => Promise<number>>()
  // @ts-expect-error Two files have an operation of the same name.
  joinOperations({ contacts, again: contacts })
})
