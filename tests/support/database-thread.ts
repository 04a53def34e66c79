import { join } from 'node:path'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { createSqliteStorageProxy, type SqliteStorageProxy } from '#main/mail/database/store-proxies.ts'
import { DbWorkerClient } from '#main/mail/database/worker-client.ts'
import { toLogLine } from '#shared/log-line.ts'
import type { LogWriter } from '#shared/types/log.ts'
import { afterUse } from './after-use.ts'
import { temporaryFolder } from './temporary-folder.ts'

export type DatabaseThread = Readonly<{
  /** The user data folder. */
  folder: string
  client: DbWorkerClient
  store: SqliteStorageProxy
  logLines: readonly string[]
  fileOf(user: string): string
  /** Opens a user's file beside the thread, for one task. */
  withFile<Result>(user: string, work: (connection: DatabaseSync) => Result): Result
  /** Returns the first column of each row. */
  valuesOf(user: string, sql: string, ...values: readonly SQLInputValue[]): readonly unknown[]
}>

/** Starts the real database thread with an empty folder. Both end with the test. */
export const startDatabaseThread = (): DatabaseThread => {
  const folder = temporaryFolder()
  const logLines: string[] = []
  const note: LogWriter = (...words) => void logLines.push(toLogLine(...words))
  const client = new DbWorkerClient({
    baseDir: folder,
    logsDir: join(folder, 'logs'),
    logger: { debug: note, info: note, warn: note, error: note },
  })
  afterUse(() => client.terminate())

  const fileOf = (user: string) => join(folder, 'cache', user, 'offline-mail.db')
  const withFile: DatabaseThread['withFile'] = (user, work) => {
    // With a timeout, because the thread may be writing at the moment.
    const connection = new DatabaseSync(fileOf(user), { timeout: 5000 })
    try {
      return work(connection)
    } finally {
      connection.close()
    }
  }
  const valuesOf: DatabaseThread['valuesOf'] = (user, sql, ...values) =>
    withFile(user, connection =>
      connection
        .prepare(sql)
        .all(...values)
        .map(row => Object.values(row)[0]),
    )
  return { folder, client, store: createSqliteStorageProxy(client), logLines, fileOf, withFile, valuesOf }
}
