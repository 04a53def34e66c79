/*
 * Opens the pair of stores that hold one user's data, records in a database and file bytes in
 * uploads, either in memory or below a single data folder. The folder variant prepares the paths
 * before SQLite sees them and reports a failure there as `UnusableData`.
 */
import { chmodSync, closeSync, mkdirSync, openSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '#shared/outside-values.ts'
import { RecordDatabase, UnusableData } from './database.ts'
import { type Uploads, uploadsInFolder, uploadsInMemory } from './uploads.ts'

/** The records and files of one user. */
export type Storage = Readonly<{ database: RecordDatabase; uploads: Uploads }>

export const dataFolderOf = (variables: NodeJS.ProcessEnv): string =>
  variables.VEDOVUD_BACKEND_DATA_DIR ||
  join(variables.XDG_DATA_HOME || join(homedir(), '.local/share'), 'vedovud-backend')

export const openMemoryStorage = (): Storage => ({
  database: new RecordDatabase(),
  uploads: uploadsInMemory(),
})

export const openFolderStorage = (folder: string): Storage => {
  const [file, uploads] = [join(folder, 'store.sqlite'), join(folder, 'uploads')]
  try {
    mkdirSync(uploads, { recursive: true, mode: 0o700 })
    // The mode given to `mkdirSync` has no effect on a folder that already exists, so an older
    // folder with wider permissions is narrowed here.
    chmodSync(folder, 0o700)
    // SQLite would create the file readable for everybody.
    closeSync(openSync(file, 'a', 0o600))
  } catch (error) {
    throw new UnusableData(folder, messageOf(error), error)
  }
  return { database: new RecordDatabase(file), uploads: uploadsInFolder(uploads) }
}
