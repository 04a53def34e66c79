import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { createOpQueueStorageProxy } from '#main/mail/database/store-proxies.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startDatabaseThread } from '#tests/support/database-thread.ts'
import { ACCOUNTS, MESSAGES, PAGE, pageOf } from './sample-mail.ts'

const ROUNDS = 20

export const timed = async (work: () => unknown): Promise<number> => {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** Measures the average time of one run among many. */
export const each = (work: () => unknown) => async (): Promise<number> =>
  (await timed(async () => {
    for (let round = 0; round < ROUNDS; round++) await work()
  })) / ROUNDS

/**
 * Starts the database thread and fills it with 100,000 messages. Also returns how long each page of them
 * took.
 */
export const openLargeMailbox = async (afterEachPage: (first: number) => unknown = () => {}) => {
  const { store, client, fileOf } = startDatabaseThread()
  await store.open('ada')
  await store.setAccounts(ACCOUNTS.map(id => ({ id, email: id })))
  let writeMs = 0
  for (let first = 0; first < MESSAGES; first += PAGE) {
    const page = pageOf(first)
    writeMs += await timed(() => store.setEmails(page))
    await afterEachPage(first)
  }
  const file = new DatabaseSync(fileOf('ada'))
  afterUse(() => file.close())
  return {
    store,
    queue: createOpQueueStorageProxy(client),
    writeMs,
    /** Measures a bare statement on the same file, for comparison. */
    bare: (sql: string, ...values: readonly SQLInputValue[]) => {
      const statement = file.prepare(sql)
      return each(() => statement.all(...values))
    },
  }
}
