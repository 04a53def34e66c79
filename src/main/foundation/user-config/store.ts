/*
 * Joins three groups of getters and setters over one ConfigFile, so that they share a single
 * record. Each call of createUserConfigStore makes a separate store, while getUserConfig keeps one
 * for the process.
 */
import type { Log } from '#shared/types/log.ts'
import { envProvider } from '../env-provider.ts'
import { getLogger } from '../logger.ts'
import { accountRecords } from './account-records.ts'
import { ConfigFile } from './config-file.ts'
import { nudgeLedgers } from './nudge-ledgers.ts'
import { preferences } from './preferences.ts'

export const createUserConfigStore = (folder: () => string, log: Log = getLogger('main')) => {
  const file = new ConfigFile(folder, log)
  return {
    // A getter, so that each access reads the current record.
    get clientId() {
      return file.current.clientId
    },
    ...preferences(file),
    ...accountRecords(file),
    ...nudgeLedgers(file),
  }
}

export type UserConfigStore = ReturnType<typeof createUserConfigStore>

let store: UserConfigStore | undefined

/** Returns the only store of the process. To be used by the main thread only. */
export const getUserConfig = (): UserConfigStore => {
  // Created at the first call, so importing this module does not read the path.
  store ??= createUserConfigStore(() => envProvider.userDataPath)
  return store
}
