// Opens the queue service with everything that it needs: the database thread with a cache bridge, the local backend,
// and the sync engine to fill the cache. The worker of each account runs.

import { type Clock, systemClock } from '#main/foundation/clock.ts'
import { openImapSync, openSync } from '../mailbox/open-sync.ts'
import type { MailApiOptions } from '../open-mail-api.ts'
import { waitFor } from '../wait-for.ts'
import { type OpsOptions, openOps } from './open-ops.ts'
import { storeOpsCache } from './store-ops-cache.ts'

type Options = MailApiOptions & Readonly<{ queue?: OpsOptions }>

/** Opens the engine with the backend's sample accounts: `mail.of('gmail')` and `mail.of('outlook')`. */
export const openOpsMail = async ({ queue, ...options }: Options = {}) =>
  addQueue(await openSync({ messagesPerMailbox: 20, ...options }), queue)

/** Does the same with one more account, `accountId`: an empty mailbox on Dovecot. */
export const openImapOpsMail = async ({ queue, ...options }: Options = {}) =>
  addQueue(await openImapSync({ messagesPerMailbox: 20, ...options }), queue)

const addQueue = async <Opened extends Awaited<ReturnType<typeof openSync>>>(
  opened: Opened,
  options: OpsOptions = {},
) => {
  const { api, storage, cache, database, manager } = opened
  const accounts = await api.listAccounts({ includeFolders: true })
  const bridged = storeOpsCache({ api, storage, cache, accounts })
  let skippedMs = 0
  const clock: Clock = { ...systemClock, now: () => Date.now() + skippedMs }
  const { storage: queue, ...service } = await openOps({
    api,
    cache: bridged.bridge,
    database,
    clock,
    ...options,
  })
  const wakeAll = () => {
    for (const { id } of accounts) service.wake(id)
  }
  wakeAll()

  return {
    ...opened,
    ...service,
    ...bridged,
    /** The store of the queue. `storage` is that of the mail. */
    queue,
    accounts,
    /** Wakes the workers after a stop and a start. */
    wakeAll,

    /** Syncs the newest mail of the folders into the cache. */
    async pull(accountId: string, ...folderIds: readonly string[]): Promise<void> {
      for (const folderId of folderIds) await manager.updateFolder(accountId, folderId, { force: true })
    },

    /** Returns the ids that the list shows, which include the waiting changes. `storedIds` reads only the cache. */
    shownIds: async (accountId: string, folderId: string) =>
      (await storage.getEmailsForFolder(accountId, folderId, { limit: 2000 })).emails.map(({ id }) => id),

    /** Sets the clock back to the real time. */
    resetTime(): void {
      skippedMs = 0
    },

    /**
     * Moves the service's clock. The database still uses the real time, so held changes are released with
     * `ops.flushHeldOps`.
     */
    skipTime(ms: number, { isQuiet = false } = {}): void {
      skippedMs += ms
      // Also starts removed workers. Each checks the confirmed changes at once.
      if (!isQuiet) wakeAll()
    },

    /** Waits until no change is queued or being sent, and every commit has ended. */
    untilSettled: () =>
      waitFor('the queue to settle', async () => {
        const { queued, running } = await queue.countByStatus()
        return queued + running + bridged.heldCommits.size === 0
      }),
  }
}
