// Handles the user's folder on this device as a whole: clears it, measures it, and tells whether it knows of earlier
// accounts.

import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import type { SqliteStorageProxy } from '../database/store-proxies.ts'
import { refreshAccounts } from './accounts/listing.ts'
import { closeMailbox, stopMailboxWork } from './close-mailbox.ts'
import type { MailboxContext } from './mailbox-context.ts'
import { openMailbox } from './open-mailbox.ts'
import { putSentCopiesAside } from './sent-copies-aside.ts'

const DATABASE_FILES = ['offline-mail.db', 'offline-mail.db-wal', 'offline-mail.db-shm']

/**
 * Deletes the cached mail and fetches it again, while the user stays signed in. Fails and deletes nothing while the
 * folder holds work that no server has yet, or while the mail could not be fetched again.
 */
export const clearLocalCache = async (mailbox: MailboxContext): Promise<void> => {
  const { userId, storage, log } = mailbox
  if (userId === null || !storage) return
  log.info('clearLocalCache start', { userId })
  await refuseUnsentWork(storage, log)
  const { refreshed } = await refreshAccounts(mailbox)
  if (!refreshed) {
    log.warn('clearLocalCache refused reason:accounts_unavailable')
    throw new Error('The local cache could not be filled again: accounts_unavailable')
  }

  // The windows ask the server for this setting only once for each user.
  const { unifiedCategoriesEnabled } = mailbox
  const removal = closeAndRemove(mailbox, storage, userId)
  await Promise.allSettled([removal])
  try {
    await openMailbox(mailbox, userId)
    log.info('clearLocalCache done', { userId })
  } catch (error) {
    log.error('clearLocalCache reopen_failed', { userId }, error)
    // The mailbox stays closed until the next start, unless the user asks for another try.
    mailbox.onDatabaseLost?.(userId)
    throw error
  } finally {
    // Restored also after a failure, because the next try takes the setting from here.
    mailbox.unifiedCategoriesEnabled = unifiedCategoriesEnabled
    // Sent last: the windows answer it by listing the accounts, which needs the new mailbox.
    mailbox.sendToRenderers('mail', 'onAccountsChanged', undefined)
  }
  await removal
}

/**
 * Returns the size as last measured, -1 before that. Each call starts the measurement whose result the next call
 * returns.
 */
export const getDbSizeBytes = (mailbox: MailboxContext): number => {
  void _kickDbSizeRefresh(mailbox)
  return mailbox.dbSizeBytesCached
}

/** Whether the user has ever connected an account that is gone now. False on any doubt. */
export const hadAnyAccount = async ({ userId, storage, config, log }: MailboxContext): Promise<boolean> => {
  if (!storage || (userId !== null && config.didRemoveLastMailboxInApp(userId))) return false
  return storage.hasAccounts().catch(error => {
    log.warn('hadAnyAccount probe failed', { reason: error })
    return false
  })
}

/** Adds up all regular files below a folder. What cannot be read counts as nothing. */
export const walkDirSize = async (folder: string): Promise<number> => {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  let bytes = 0
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) bytes += await walkDirSize(path)
    else if (entry.isFile()) bytes += (await readFileSize(path)) ?? 0
  }
  return bytes
}

const refuseUnsentWork = async (storage: SqliteStorageProxy, log: MailboxContext['log']): Promise<void> => {
  const kind = await storage.findUnsentWork()
  if (!kind) return
  log.warn('clearLocalCache refused', { reason: kind })
  throw new Error(`The local cache holds what no server has yet: ${kind}`)
}

/** Closes the mailbox and deletes its folder. Closes it also when something fails. */
const closeAndRemove = async (
  mailbox: MailboxContext,
  storage: SqliteStorageProxy,
  userId: string,
): Promise<void> => {
  try {
    await stopMailboxWork(mailbox)
    // Checked once more, because the user may have written something while the services stopped.
    await refuseUnsentWork(storage, mailbox.log)
    await putSentCopiesAside(mailbox, userId, await storage.listLocalSentCopies())
  } finally {
    await closeMailbox(mailbox)
  }
  const folder = getCacheFolder(mailbox, userId)
  try {
    await rm(folder, { recursive: true, force: true })
  } catch (error) {
    mailbox.log.warn('clearLocalCache rm_failed', { dir: folder, reason: error })
    throw error
  }
}

const _kickDbSizeRefresh = async (mailbox: MailboxContext): Promise<void> => {
  const { userId } = mailbox
  if (userId === null || mailbox.dbSizeRefreshInFlight) return
  mailbox.dbSizeRefreshInFlight = true
  const folder = getCacheFolder(mailbox, userId)
  const sizes = await Promise.all(DATABASE_FILES.map(name => readFileSize(join(folder, name))))
  mailbox.dbSizeRefreshInFlight = false
  const found = sizes.filter(size => size !== null)
  if (found.length > 0 && mailbox.userId === userId)
    mailbox.dbSizeBytesCached = found.reduce((sum, size) => sum + size)
}

/** Returns the folder that holds the open user's database. */
export const getCacheDir = (mailbox: MailboxContext): string | null =>
  mailbox.userId === null ? null : getCacheFolder(mailbox, mailbox.userId)

const getCacheFolder = (mailbox: MailboxContext, userId: string): string =>
  userCacheDir(mailbox.getDatabaseOptions().baseDir, userId)

const readFileSize = (path: string): Promise<number | null> =>
  stat(path).then(
    ({ size }) => size,
    () => null,
  )
