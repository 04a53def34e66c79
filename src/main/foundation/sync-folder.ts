// Makes a renamed file survive a power failure, after which it could be missing or the old one again: that needs its
// folder to be on the disk too. Done before the user is told that something is saved.

import { closeSync, fsyncSync, openSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { getLogger } from './logger.ts'

const log = getLogger('main')

/** Windows cannot open folders, and secures a rename by itself. */
const canSync = process.platform !== 'win32'

/** Never fails: the file is there, and some file systems cannot do more. */
export const syncFolder = async (folder: string): Promise<void> => {
  if (!canSync) return
  try {
    await using handle = await open(folder, 'r')
    await handle.sync()
  } catch (error) {
    log.debug('folder not flushed', { reason: error })
  }
}

/** Does the same synchronously, for the quit. */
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
