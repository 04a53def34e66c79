// Messages between the main process and the database thread. Everything crosses as a copy.

import type { Log, LogWriter } from './log.ts'

export type DbWorkerRequest = Readonly<{ id: number }> &
  (
    | Readonly<{
        kind: 'init'
        baseDir: string
        userId: string
        logsDir: string
        /** 0, the default, is production. */
        environmentType?: number
        /** Whether the thread sends its debug lines. It writes one for each message that it stores. */
        logsDebugLines?: boolean
      }>
    | Readonly<{ kind: 'close' }>
    | Readonly<{ kind: 'deleteDb' }>
    | Readonly<{ kind: 'call'; store: string; method: string; args: readonly unknown[] }>
  )

export type SerializedError = Readonly<{
  message: string
  name: string
  stack: string
  /** A code such as "SQLITE_CONSTRAINT_UNIQUE". */
  code?: string
}>

/** Answers a request. There is exactly one for each, in the order of the requests. */
export type DbWorkerResponse = Readonly<{ kind: 'response'; id: number }> &
  (Readonly<{ ok: true; result?: unknown }> | Readonly<{ ok: false; error: SerializedError }>)

export type DbWorkerEvent = Readonly<{ kind: 'event' }> &
  (
    | Readonly<{ event: 'ready' }>
    | Readonly<{ event: 'log'; level: keyof Log; args: Parameters<LogWriter> }>
    | Readonly<{ event: 'emails-written' }>
    /** The file is damaged. The next opening starts a fresh one, with what only the damaged one had. */
    | Readonly<{ event: 'damaged' }>
  )
