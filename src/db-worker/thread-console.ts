/*
 * Replaces the console methods of the calling thread with ones that format their arguments and
 * write them to `app.log` in the given folder.
 */
import { join } from 'node:path'
import { format } from 'node:util'
import { type LogFile, openLogFile } from '#platform/process/log-files.ts'
import type { Log } from '#shared/types/log.ts'

let opened: Readonly<{ logsDir: string; file: LogFile }> | undefined

/** Writes this thread's console output to the application's log. Only the main thread rotates the file. */
export const writeConsoleToLog = (logsDir: string): void => {
  // A repeated call with the same folder keeps the open file. Another folder closes the old file
  // without waiting for it.
  if (opened?.logsDir === logsDir) return
  void opened?.file.close()
  const file = openLogFile({ path: join(logsDir, 'app.log'), rotates: false })
  opened = { logsDir, file }
  const printer =
    (level: keyof Log) =>
    (...words: readonly unknown[]) =>
      file.write({ level, channel: 'db-worker', text: format(...words) })
  Object.assign(console, {
    debug: printer('debug'),
    log: printer('info'),
    info: printer('info'),
    warn: printer('warn'),
    error: printer('error'),
  })
}
