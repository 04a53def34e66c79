// Opens the sync engine with the real database thread and the local backend, and a clock that the test moves.

import type { Worker } from 'node:worker_threads'
import { RateLimitGate } from '#main/mail/sync/rate-limit-gate.ts'
import type { SyncCollaborators } from '#main/mail/sync/sync-context.ts'
import { createSyncManager, type SyncManager } from '#main/mail/sync/sync-manager.ts'
import type { AccountSnapshot, FolderSnapshot, SyncEvents } from '#main/mail/sync/sync-types.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import { afterUse } from '../after-use.ts'
import { startDatabaseThread } from '../database-thread.ts'
import { openDirectMail } from '../mail-servers/open-direct-mail.ts'
import { type MailApiOptions, openMailApi } from '../open-mail-api.ts'
import { waitFor } from '../wait-for.ts'

export const LIST_ROUTE = 'POST /api/vu-zodar/mailbox/emails/sync'
export const CHANGES_ROUTE = 'POST /api/vu-zodar/mailbox/emails/changes'

const USER = 'user'

type EngineOptions = Partial<Pick<SyncCollaborators, 'config' | 'getActiveFolder' | 'delay' | 'emailApi'>>
type Options = MailApiOptions & Omit<EngineOptions, 'emailApi'>

/** Opens the engine with the backend's sample accounts: `mail.of('gmail')` and `mail.of('outlook')`. */
export const openSync = async (options: Options = {}) => addSyncEngine(await openMailApi(options), options)

/** Does the same with one more account, `accountId`: an empty mailbox on Dovecot. */
export const openImapSync = async (options: Options = {}) =>
  addSyncEngine(await openDirectMail(options), options)

/**
 * Creates a clock that stands still until the test moves it. It starts at the real time, which the database and the
 * servers use.
 */
export const createTestClock = () => {
  let time = Date.now()
  return {
    now: () => time,
    advance(ms: number): void {
      time += ms
    },
  }
}

const addSyncEngine = async <Opened extends Awaited<ReturnType<typeof openMailApi>>>(
  opened: Opened,
  { config, getActiveFolder, delay }: Options,
) => {
  const threads = trackDatabaseThreads()
  const database = startDatabaseThread()
  const storage = database.store
  const [accounts] = await Promise.all([
    opened.api.listAccounts({ includeFolders: true }),
    storage.open(USER),
  ])
  await storage.setAccounts(accounts)
  const clock = createTestClock()
  const gate = new RateLimitGate({ now: clock.now, elapsedMs: clock.now })

  /** Starts another engine on the same database, as after a restart. It makes no pauses between pages. */
  const startManager = (options: EngineOptions = {}): SyncManager => {
    const manager = createSyncManager({
      storage,
      emailApi: opened.api,
      rateLimitGate: gate,
      now: clock.now,
      delay: delay ?? (async () => {}),
      config,
      getActiveFolder,
      ...options,
    })
    manager.setMailboxAccounts(accounts.map(toAccountSnapshot))
    afterUse(() => manager.destroy())
    return manager
  }
  const manager = startManager()

  return {
    ...opened,
    database,
    storage,
    clock,
    gate,
    manager,
    sync: manager.context,
    cache: manager.context.cache,
    startManager,

    /** Returns a list that fills with the events. */
    record<Name extends keyof SyncEvents>(name: Name, source = manager): readonly SyncEvents[Name][] {
      const payloads: SyncEvents[Name][] = []
      source.on(name, payload => payloads.push(payload))
      return payloads
    },

    /** Returns the first column of each row, read from the file beside the thread. */
    query: (sql: string, ...values: readonly (string | number)[]) => database.valuesOf(USER, sql, ...values),

    /** Returns the sorted ids of the stored messages in a folder. */
    storedIds: (accountId: string, folderId: string) =>
      database.valuesOf(
        USER,
        'SELECT email_id FROM email_folders WHERE account_id = ? AND folder_id = ? ORDER BY 1',
        accountId,
        folderId,
      ),

    /**
     * Kills the database thread. The client starts the next one after a second, and gives up at the fourth crash within
     * a minute.
     */
    killDatabase: async (): Promise<void> => void (await threads.at(-1)?.terminate()),

    waitForDatabase: () => waitFor('the database to open again', () => storage.isOpen),
  }
}

export const trackDatabaseThreads = (): readonly Worker[] => {
  const threads: Worker[] = []
  const note = (worker: Worker) => {
    if (worker.threadName === 'db-worker') threads.push(worker)
  }
  process.on('worker', note)
  afterUse(() => process.off('worker', note))
  return threads
}

const toFolderSnapshot = ({ id, name, wellKnownName }: Folder): FolderSnapshot => ({
  id,
  name,
  well_known_name: wellKnownName,
})

const toAccountSnapshot = ({ id, email, platform, folders, groups }: Account): AccountSnapshot => ({
  id,
  email,
  platform,
  type: platform,
  folders: { primary: folders?.primary?.map(toFolderSnapshot), more: folders?.more?.map(toFolderSnapshot) },
  groups,
})
