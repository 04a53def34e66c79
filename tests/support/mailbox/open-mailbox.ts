// Opens a complete mailbox service with the real database thread and the local backend. The scheduler's timers and the
// service's clock stand still until the test moves them.

import { join } from 'node:path'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { launchIncrementalOauth } from '#main/app/account/incremental-oauth.ts'
import { buildAddAccountFunnelResult } from '#main/app/telemetry/add-account-events.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import { createUserConfigStore } from '#main/foundation/user-config/store.ts'
import { createMailService, type MailServiceOptions } from '#main/mail/mailbox/mail-service.ts'
import { createNetFetchProbe } from '#main/mail/ops/network/network-probe.ts'
import { AttachmentDiskCache } from '#main/mail/sync/cache/attachment-cache.ts'
import { SignatureCacheStore } from '#main/mail/sync/cache/signature-cache.ts'
import type { SchedulerTimers } from '#main/mail/sync/live/scheduled-task.ts'
import { createEmailApiService } from '#main/mail-api/email-api-service.ts'
import type { mailTable } from '#shared/bridge/mail.ts'
import type { EventName, PayloadOf } from '#shared/bridge/table.ts'
import { afterUse } from '../after-use.ts'
import { openDirectMail } from '../mail-servers/open-direct-mail.ts'
import { manualClock } from '../manual-clock.ts'
import { type MailApiOptions, openMailApi } from '../open-mail-api.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { waitFor } from '../wait-for.ts'
import { createTestClock, trackDatabaseThreads } from './open-sync.ts'

export const USER = 'user'

type Options = MailApiOptions & Pick<MailServiceOptions, 'longPollOptions'>
type MailEvents = typeof mailTable

/** Makes the pauses of the change stream too short to matter in a test. */
const QUICK_STREAM = { minStartIntervalMs: 0, backoffBaseMs: 20, backoffCapMs: 50 }

/**
 * Creates the service, still closed, with the backend's sample accounts: `mail.of('gmail')` and `mail.of('outlook')`.
 */
export const createMailbox = async (options: Options = {}) =>
  addMailService(await openMailApi(options), options)

/** Creates the mailbox service of the same user's other device, still closed. */
export const addDevice = (first: Awaited<ReturnType<typeof createMailbox>>) =>
  addMailService({ ...first, api: createEmailApiService(first) }, { longPollOptions: { enabled: false } })

/** Does the same with one more account, `accountId`: an empty mailbox on Dovecot. */
export const createImapMailbox = async (options: Options = {}) =>
  addMailService(await openDirectMail(options), options)

/** Opens the mailbox for `USER`, and registers the server's accounts. */
export const openMailbox = async (options: Options = {}) => {
  const created = await createMailbox(options)
  await created.open()
  return created
}

const addMailService = <Opened extends Awaited<ReturnType<typeof openMailApi>>>(
  opened: Opened,
  { longPollOptions }: Options,
) => {
  const folder = temporaryFolder()
  const threads = trackDatabaseThreads()
  const { clock, timers, runningTimers } = createSchedulerClock()
  const prefetchClock = manualClock()
  const silentRefreshClock = manualClock()
  const countPollClock = manualClock()
  const accountsClock = manualClock()
  const addingClock = manualClock()
  const browser = { pages: [] as string[], onOpen: async (_address: string): Promise<unknown> => undefined }
  const config = createUserConfigStore(() => folder)
  const pushes: Readonly<{ name: string; payload: unknown }>[] = []
  const pushListeners = new Set<(name: string, payload: unknown) => void>()
  const service = createMailService({
    emailApi: opened.api,
    config,
    signatureCache: new SignatureCacheStore(folder),
    attachmentCache: new AttachmentDiskCache({ baseDir: folder }),
    sendToRenderers(_namespace, name, payload) {
      pushes.push({ name, payload })
      for (const listener of pushListeners) listener(name, payload)
    },
    getDatabaseOptions: () => ({ baseDir: folder, logsDir: join(folder, 'logs') }),
    addingSurroundings: {
      environment: { ...opened.environment, deepLinkScheme: 'vedovud' },
      async openExternal(address) {
        browser.pages.push(address)
        await browser.onOpen(address)
      },
      launchIncrementalOauth,
      buildAddAccountFunnelResult,
      clock: addingClock,
    },
    bootProbe: createNetFetchProbe(() => opened.environment.getURL('/robots.txt')),
    onBootTransportStall: () => undefined,
    now: clock.now,
    elapsedMs: clock.now,
    schedulerTimers: timers,
    silentRefreshClock,
    countPollClock,
    accountsClock,
    prefetchPace: { clock: prefetchClock, throttleMs: 0 },
    longPollOptions: { ...QUICK_STREAM, ...longPollOptions },
  })
  afterUse(() => service.close())
  const mailbox = service.context
  const fileOf = (user = USER) => join(userCacheDir(folder, user), 'offline-mail.db')

  /** Returns the first column of each row, read from a user's file beside the thread. */
  const queryAs = (user: string, sql: string, ...values: readonly SQLInputValue[]): readonly unknown[] => {
    using connection = new DatabaseSync(fileOf(user), { timeout: 5000 })
    return connection
      .prepare(sql)
      .all(...values)
      .map(row => Object.values(row)[0])
  }

  /** Returns the stores of the open mailbox. */
  const stores = () => {
    const { storage, opQueueStorage, syncManager, opsService, scheduler } = mailbox
    if (!storage || !opQueueStorage || !syncManager || !opsService || !scheduler)
      throw new Error('No mailbox is open')
    return { storage, opQueueStorage, syncManager, opsService, scheduler }
  }

  return {
    ...opened,
    service,
    /** The context, for operations that take it. */
    mailbox,
    config,
    /** The service's clock. `advance` also fires the scheduler's timers that are due. */
    clock,
    runningTimers,
    /** The clock of the prefetch. No body is fetched in the background until the test moves it. */
    prefetchClock,
    /** The clock of the refresh of opened messages. None is refreshed until the test moves it. */
    silentRefreshClock,
    /** The clock of the unread counts. They are not requested again until the test moves it. */
    countPollClock,
    /**
     * The clock of the accounts. Missing folders are not requested, and removals not checked again, until the test
     * moves it.
     */
    accountsClock,
    /** The clock for the deadline and the status poll of an attempt to add an account. */
    addingClock,
    /** The pages that the service has opened. The service waits for `onOpen`, which a test may replace. */
    browser,
    threads,
    folder,
    fileOf,
    pushes,
    pushListeners,
    queryAs,
    query: (sql: string, ...values: readonly SQLInputValue[]) => queryAs(USER, sql, ...values),

    /** Returns the payloads of an event so far. */
    pushed: <Name extends EventName<MailEvents>>(name: Name) =>
      pushes.filter(push => push.name === name).map(({ payload }) => payload as PayloadOf<MailEvents[Name]>),

    /** Opens the mailbox, and waits for the refresh of the accounts and the check for hints, whatever their result. */
    async open(user = USER): Promise<void> {
      await service.openForUser(user)
      await mailbox.accountsRefreshInFlight
      await waitFor('the round of hints to end', () => !mailbox.hints.isDraining)
    },

    stores,

    /** Waits until no change is queued or being sent, and every commit has ended. */
    untilSettled: () =>
      waitFor('the queue to settle', async () => {
        const { queued, running } = await stores().opQueueStorage.countByStatus()
        return queued + running === 0 && mailbox.unreadCorrections.isQuiescent()
      }),

    waitForHealthyStream: () => waitFor('the stream to be healthy', () => mailbox.lastLongPollHealthy),
  }
}

const createSchedulerClock = () => {
  const time = createTestClock()
  const runningTimers = new Set<{ callback: () => void; periodMs: number; dueAt: number }>()
  const timers: SchedulerTimers = {
    setInterval(callback, periodMs) {
      const timer = { callback, periodMs, dueAt: time.now() + periodMs }
      runningTimers.add(timer)
      return timer
    },
    clearInterval: (timer: never) => void runningTimers.delete(timer),
  }
  /** Moves the clock. A timer fires once, however many of its periods pass. */
  const advance = (ms: number): void => {
    time.advance(ms)
    for (const timer of [...runningTimers]) {
      if (timer.dueAt > time.now() || !runningTimers.has(timer)) continue
      timer.dueAt = time.now() + timer.periodMs
      timer.callback()
    }
  }
  return { clock: { now: time.now, advance }, timers, runningTimers }
}
