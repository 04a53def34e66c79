// Where the application keeps its data in a development run. The sample begins anew at each start, so nothing that was
// cached of it may stay.

import { createHash } from 'node:crypto'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { applyUserDataOverride } from '#main/foundation/start-overrides.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import { appFacts } from '#platform/process/app-facts.ts'

/** The usual profile, and the folder beside it that belongs to the sample alone. */
export const findFolders = () => {
  applyUserDataOverride()
  return { usualProfile: appFacts.userDataFolder, sampleFolder: `${appFacts.userDataFolder}-sample` }
}

export const emptyFolder = (folder: string): void => {
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  mkdirSync(folder, { recursive: true, mode: 0o700 })
}

/** Also the stored login of the IMAP mailbox: its server has another port and password now. */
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
