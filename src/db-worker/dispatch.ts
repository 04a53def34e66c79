// Answers the main process's requests one at a time, in the order in which they came. So no store ever sees
// another operation half done, and a read that was sent after a write sees it.

import { type MessagePort, parentPort } from 'node:worker_threads'
import { shortHash } from '#shared/telemetry/values.ts'
import type { DbWorkerEvent, DbWorkerRequest, DbWorkerResponse } from '#shared/types/db-worker-messages.ts'
import type { Log, LogWriter } from '#shared/types/log.ts'
import { startWorkerLoopProbe } from './loop-probe.ts'
import { serializeError } from './serialize-error.ts'
import type { FileStore, StoreTable } from './stores.ts'
import { writeConsoleToLog } from './thread-console.ts'

type InitRequest = Extract<DbWorkerRequest, { kind: 'init' }>
type CallRequest = Extract<DbWorkerRequest, { kind: 'call' }>
type Operation = (...args: readonly unknown[]) => unknown

/**
 * Node sets parentPort to null on the main thread, so a start outside a worker throws at once.
 */
export const serveThread = <File extends FileStore>(table: StoreTable<File>): void => {
  if (!parentPort) throw new Error('The database worker was started outside a worker thread')
  serveStores(parentPort, table)
}

const serveStores = <File extends FileStore>(port: MessagePort, table: StoreTable<File>): void => {
  // Holds the stores under the names that calls use. Only an init fills it, so a call before the
  // first init or after a close is rejected in handleCall.
  const slots = new Map<string, object>()
  let file: FileStore | undefined
  let log: Log | undefined
  let lastStep = Promise.resolve()

  const postEvent = (event: DbWorkerEvent): void => {
    try {
      port.postMessage(event)
    } catch {
      // A log line with a value that cannot be copied is lost, but the operation that wrote it goes on.
    }
  }

  const makeRelayLogger = (logsDebugLines: boolean): Log => {
    // Each level gets its own writer, which sends its arguments to the main process. Debug lines
    // that are not wanted end in an empty function and cost no message.
    const relay =
      (level: keyof Log): LogWriter =>
      (...args) =>
        postEvent({ kind: 'event', event: 'log', level, args })
    return {
      debug: logsDebugLines ? relay('debug') : () => {},
      info: relay('info'),
      warn: relay('warn'),
      error: relay('error'),
    }
  }

  const emptySlots = (): void => {
    slots.clear()
    file = undefined
  }

  const handleInit = async (request: InitRequest): Promise<void> => {
    const { baseDir, userId, logsDir, environmentType = 0, logsDebugLines = false } = request
    // Kept aside because emptySlots drops the reference. The old file is closed further down, when
    // the new logger can already report a failure, and such a failure does not stop the init.
    const stale = file
    emptySlots()
    writeConsoleToLog(logsDir)
    const isFirst = log === undefined
    const relay = makeRelayLogger(logsDebugLines)
    log = relay
    // The probe's timers are never cleared, so a second init must not start them again. It gets a
    // function rather than a logger, and so writes to the logger of the latest init.
    if (isFirst) startWorkerLoopProbe(() => log ?? relay)
    try {
      await stale?.close()
    } catch (error) {
      relay.warn('[DbWorker] stale storage close failed', { reason: serializeError(error).message })
    }
    const surroundings = {
      baseDir,
      log: relay,
      isProduction: environmentType === 0,
      emailsWritten: () => postEvent({ kind: 'event', event: 'emails-written' }),
    }
    const opened = table.file.build(surroundings)
    // Set before open, so that after a failed open the check for damage in answer, a later close
    // and the next init still reach this file.
    file = opened
    slots.set(table.file.name, opened)
    await opened.open(userId)
    if (!opened.handle) throw new Error('SQLiteStorage.open() succeeded but handle is null')
    // These stores are built from the opened file, so they must come after open. If open throws,
    // they stay absent, and calls to them fail as not initialized.
    for (const { name, build } of table.onConnection) slots.set(name, build(opened, surroundings))
    relay.info('[DbWorker] ready', { userId: shortHash(userId) })
  }

  const handleCall = ({ store, method, args }: CallRequest): unknown => {
    const target = slots.get(store) as Record<string, unknown> | undefined
    if (!target) throw new Error(`db-worker: store not initialized store:${store}`)
    // Methods that every object inherits are not operations of a store.
    const operation = method in Object.prototype ? undefined : target[method]
    if (typeof operation !== 'function') {
      throw new Error(`db-worker: unknown method store:${store} method:${method}`)
    }
    // Applied to the store itself, so that methods which use "this" work. A returned promise is
    // awaited in answer.
    return (operation as Operation).apply(target, [...args])
  }

  const handle = async (request: DbWorkerRequest): Promise<unknown> => {
    switch (request.kind) {
      case 'init':
        return handleInit(request)
      case 'call':
        return handleCall(request)
      case 'close':
        // The slots are emptied only once the file has closed. If closing fails, the caller gets
        // the error and the stores stay reachable.
        await file?.close()
        return emptySlots()
      case 'deleteDb':
        await file?.deleteDatabase()
        return emptySlots()
      default:
        throw new Error('db-worker: unknown message kind')
    }
  }

  const reply = (response: DbWorkerResponse): void => port.postMessage(response)

  const answer = async (request: DbWorkerRequest): Promise<void> => {
    const { id } = request
    try {
      // Sent inside the try, so a result that cannot be cloned also becomes an error response with
      // the same id, and the caller does not wait forever.
      reply({ kind: 'response', id, ok: true, result: await handle(request) })
    } catch (error) {
      reply({ kind: 'response', id, ok: false, error: serializeError(error) })
      if (file?.checkForDamage?.(error)) postEvent({ kind: 'event', event: 'damaged' })
    }
  }

  port.on('message', (request: DbWorkerRequest) => {
    // Each request waits for the answer to the one before. Because answer turns a failed operation
    // into a response, the chain goes on; a rejected link would skip the requests after it.
    lastStep = lastStep.then(() => answer(request))
  })
  postEvent({ kind: 'event', event: 'ready' })
}
