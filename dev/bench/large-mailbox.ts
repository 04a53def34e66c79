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

/** One of many in a row. */
export const each = (work: () => unknown) => async (): Promise<number> =>
  (await timed(async () => {
    for (let round = 0; round < ROUNDS; round++) await work()
  })) / ROUNDS

/** The database's own thread with 100,000 messages. Answers how long it took for each page of them. */
export const openLargeMailbox = async (besideEachPage: (first: number) => unknown = () => {}) => {
  const { store, client, fileOf } = startDatabaseThread()
  await store.open('ada')
  await store.setAccounts(ACCOUNTS.map(id => ({ id, email: id })))
  let writeMs = 0
  for (let first = 0; first < MESSAGES; first += PAGE) {
    const page = pageOf(first)
    writeMs += await timed(() => store.setEmails(page))
    await besideEachPage(first)
  }
  const file = new DatabaseSync(fileOf('ada'))
  afterUse(() => file.close())
  return {
    store,
    queue: createOpQueueStorageProxy(client),
    writeMs,
    /** The same work as one statement on the same file. */
    bare: (sql: string, ...values: readonly SQLInputValue[]) => {
      const statement = file.prepare(sql)
      return each(() => statement.all(...values))
    },
  }
}
