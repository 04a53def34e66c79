/*
 * Creates a mail store in a temporary folder, opens it for one user and returns it with helpers
 * that run SQL on its connection directly. A test can so prepare rows and read results without
 * going through the store's own methods. Log lines of all levels gather in one list.
 */
import type { SQLInputValue } from 'node:sqlite'
import { createMailStore } from '#db-worker/mail-store/mail-store.ts'
import { toLogLine } from '#shared/log-line.ts'
import type { Log, LogWriter } from '#shared/types/log.ts'
import { afterUse } from './after-use.ts'
import { temporaryFolder } from './temporary-folder.ts'

/** Opens a user's store on a real file, in this thread. It closes with the test. */
export const openStore = (now?: () => number, elapsedMs = now) => {
  const logLines: string[] = []
  const note: LogWriter = (...words) => void logLines.push(toLogLine(...words))
  const log: Log = { debug: note, info: note, warn: note, error: note }
  const folder = temporaryFolder()
  const mail = createMailStore(
    { baseDir: folder, log, emailsWritten: () => {} },
    now && elapsedMs && { now, elapsedMs },
  )
  mail.open('ada')
  afterUse(() => mail.close())
  const store = mail.context

  const rows = (sql: string, ...values: readonly SQLInputValue[]) =>
    store.connection.prepare(sql).all(...values)

  return {
    folder,
    mail,
    store,
    logLines,
    rows,
    /** Returns the first column of each row. */
    values: (sql: string, ...values: readonly SQLInputValue[]) =>
      rows(sql, ...values).map(row => Object.values(row)[0]),
    // Table and column names go into the SQL text as they are, while the values are bound in the
    // order of the row's keys.
    insert: (table: string, row: Readonly<Record<string, SQLInputValue>>) => {
      const columns = Object.keys(row)
      store.connection
        .prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`)
        .run(...Object.values(row))
    },
  }
}

export type OpenedStore = ReturnType<typeof openStore>

/**
 * Shared by all tests in the module, so ids do not repeat. The first change is "op1" with
 * created_at 1, the second "op2" with 2, unless `more` overrides them.
 */
let operations = 0

/** Creates a waiting change of account "a". */
export const queuedChange = (
  op_type: string,
  apply: object,
  more: Readonly<Record<string, SQLInputValue>> = {},
): Readonly<Record<string, SQLInputValue>> => {
  operations++
  return {
    id: `op${operations}`,
    account_id: 'a',
    op_type,
    payload_json: JSON.stringify({ apply }),
    status: 'queued',
    created_at: operations,
    ...more,
  }
}
