/*
 * Runs the queue service on the store in the database thread and records what it does: its storage
 * calls, log lines, usage events and notices. The service gets a watched storage while the helpers
 * use the plain one, so a test's own calls do not appear among those recorded. Storing a change
 * and waking the worker of its account are separate steps, which `run` joins. The service is
 * stopped after use, and recovers its state when the database is reopened.
 */
import type { Clock } from '#main/foundation/clock.ts'
import { createOpQueueStorageProxy, type OpQueueStorageProxy } from '#main/mail/database/store-proxies.ts'
import type { OpsStartOptions } from '#main/mail/ops/ops-context.ts'
import { createOpsService } from '#main/mail/ops/ops-service.ts'
import { RETRY_DELAYS, type RetryDelays } from '#main/mail/ops/worker/retry-delays.ts'
import { createMailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import { toLogLine } from '#shared/log-line.ts'
import { accountEmailFromAccountId } from '#shared/mail/account-ids.ts'
import type { LogWriter } from '#shared/types/log.ts'
import type {
  EnqueueInput,
  OpStatus,
  OpsDrainSuccess,
  OpsDrainSummary,
  OpsReauthNotice,
} from '#shared/types/op-queue.ts'
import { afterUse } from '../after-use.ts'
import { type DatabaseThread, startDatabaseThread } from '../database-thread.ts'
import { waitFor } from '../wait-for.ts'

export type OpsOptions = Partial<OpsStartOptions> &
  Readonly<{
    /**
     * Laid over the standard delays, so a test names only those it changes. Like `clock`, it goes
     * to the creation of the service, while the other options go to its start.
     */
    delays?: Partial<RetryDelays>
    clock?: Clock
    /** A database that is already open. */
    database?: DatabaseThread
  }>

export const OPS_USER = 'ada'

/** Opens the queue service with the real database thread: started, online, and without a worker until `run`. */
export const openOps = async ({ delays, clock, database: openDatabase, ...options }: OpsOptions = {}) => {
  const database = openDatabase ?? startDatabaseThread()
  // A database that was passed in must already be open for its user. Only one started here is
  // opened.
  if (!openDatabase) await database.store.open(OPS_USER)
  const storage = createOpQueueStorageProxy(database.client)
  /** The calls of the service to its storage. */
  const storageCalls: string[] = []
  // Does not use the methods of the target. Reading any name gives a function that records the
  // name and sends the call to the same "opqueue" store.
  const watchedStorage = new Proxy(storage, {
    get:
      (_, name: string) =>
      (...args: unknown[]) => {
        storageCalls.push(name)
        return database.client.call('opqueue', name, args)
      },
  }) as OpQueueStorageProxy
  const logLines: string[] = []
  const note: LogWriter = (...words) => void logLines.push(toLogLine(...words))
  const logger = { debug: note, info: note, warn: note, error: note }
  const usageEvents: Readonly<Record<string, unknown>>[] = []
  const telemetry = createMailTelemetry(
    (name, properties) => usageEvents.push({ name, ...properties }),
    logger,
  )
  const ops = createOpsService({ logger, clock, telemetry, delays: { ...RETRY_DELAYS, ...delays } })
  const heard = {
    failures: [] as OpsDrainSummary[],
    successes: [] as OpsDrainSuccess[],
    reauths: [] as OpsReauthNotice[],
  }
  const start = async () => {
    // The options come last, so a callback given by the test replaces the recorder here, and its
    // list in `heard` stays empty.
    await ops.start({
      opQueueStorage: watchedStorage,
      onDrainSummary: summary => heard.failures.push(summary),
      onDrainSuccess: success => heard.successes.push(success),
      onReauthNeeded: notice => heard.reauths.push(notice),
      ...options,
    })
    ops.reportNetSignal({ kind: 'ok' })
  }
  await start()
  database.client.onReopened(() => ops.recoverAfterRestart())
  afterUse(() => ops.stop())

  const enqueue = async (input: EnqueueInput) => (await storage.enqueue(input)).opId
  const wake = (accountId: string) => {
    ops.ensureFiberFor(accountId, accountEmailFromAccountId(accountId))
    ops._wakeAccount(accountId)
  }
  return {
    ops,
    start,
    database,
    storage,
    storageCalls,
    logLines,
    heard,
    usageEventsNamed: (name: string) => usageEvents.filter(event => event.name === name),
    enqueue,
    wake,
    /** Queues changes, wakes their workers, and returns the ids. */
    async run(...inputs: readonly EnqueueInput[]): Promise<string[]> {
      // Stores all changes before it wakes a worker. The ids come back in the order of the inputs.
      const ids = await Promise.all(inputs.map(enqueue))
      for (const { accountId } of inputs) wake(accountId)
      return ids
    },
    // The count must match exactly: with 3 changes of that status, waiting for 2 goes on.
    untilCount: (status: OpStatus, count: number) =>
      waitFor(`${count} ${status} changes`, async () => (await storage.countByStatus())[status] === count),
    untilLogged: (words: string) => waitFor(words, () => logLines.some(line => line.includes(words))),
  }
}
