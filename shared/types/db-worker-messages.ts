// What the main process and the database thread say to each other. Everything crosses as a copy.

import type { Log, LogWriter } from './log.ts'

export type DbWorkerRequest = Readonly<{ id: number }> &
  (
    | Readonly<{
        kind: 'init'
        baseDir: string
        userId: string
        logsDir: string
        /** 0 for production, and so when it is missing. */
        environmentType?: number
        /** Without it the thread's debug lines stay there: it writes one for each message that it stores. */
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
  /** Such as "SQLITE_CONSTRAINT_UNIQUE". */
  code?: string
}>

/** Exactly one for each request, in the order of the requests. */
export type DbWorkerResponse = Readonly<{ kind: 'response'; id: number }> &
  (Readonly<{ ok: true; result?: unknown }> | Readonly<{ ok: false; error: SerializedError }>)

export type DbWorkerEvent = Readonly<{ kind: 'event' }> &
  (
    | Readonly<{ event: 'ready' }>
    | Readonly<{ event: 'log'; level: keyof Log; args: Parameters<LogWriter> }>
    | Readonly<{ event: 'emails-written' }>
    /** The next opening begins a fresh file, with what only the damaged one had. */
    | Readonly<{ event: 'damaged' }>
  )
