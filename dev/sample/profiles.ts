// Finds and clears the application's data folders for development runs. The sample data are new at each
// start, so old caches of them must be deleted.

import { createHash } from 'node:crypto'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { applyUserDataOverride } from '#main/foundation/start-overrides.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import { appFacts } from '#platform/process/app-facts.ts'

/** Returns the folder of the user's normal profile and the one for sample data beside it. */
export const findFolders = () => {
  applyUserDataOverride()
  return { usualProfile: appFacts.userDataFolder, sampleFolder: `${appFacts.userDataFolder}-sample` }
}

export const emptyFolder = (folder: string): void => {
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  mkdirSync(folder, { recursive: true, mode: 0o700 })
}

/**
 * Deletes the cache of a user and the stored login of the IMAP mailbox, whose server has another port and
 * password in each run.
 */
export const forgetUser = (profile: string, userId: string): void => {
  const logins = join(profile, 'mail-credentials', createHash('sha256').update(userId).digest('hex'))
  for (const folder of [userCacheDir(profile, userId), logins])
    rmSync(folder, { recursive: true, force: true })
}

export const countSyncedMail = (profile: string, userId: string) => {
  const file = join(userCacheDir(profile, userId), 'offline-mail.db')
  using database = new DatabaseSync(file, { readOnly: true, timeout: 5000 })
  const counts = database.prepare(
    'SELECT count(*) AS messages, count(DISTINCT account_id) AS mailboxes FROM emails',
  )
  return counts.get() as Readonly<{ messages: number; mailboxes: number }>
}
