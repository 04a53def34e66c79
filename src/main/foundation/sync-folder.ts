// A file that was renamed into place can be gone after a power failure, or be the old one again, until its folder is on the
// disk as well. Whoever tells the user that something is saved waits for that.

import { closeSync, fsyncSync, openSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { getLogger } from './logger.ts'

const log = getLogger('main')

/** Windows opens no folders, and keeps a rename by itself. */
const canSync = process.platform !== 'win32'

/** Never fails: the file is there, and not every file system can do more. */
export const syncFolder = async (folder: string): Promise<void> => {
  if (!canSync) return
  try {
    await using handle = await open(folder, 'r')
    await handle.sync()
  } catch (error) {
    log.debug('folder not flushed', { reason: error })
  }
}

/** The same at the quit. */
export const syncFolderNow = (folder: string): void => {
  if (!canSync) return
  try {
    const handle = openSync(folder, 'r')
    try {
      fsyncSync(handle)
    } finally {
      closeSync(handle)
    }
  } catch (error) {
    log.debug('folder not flushed', { reason: error })
  }
}
