// Copies of sent messages that are not in Sent yet. Without them, no other device shows the messages as
// sent. They wait in files, so that the account's next session continues after a restart or a new login.

import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { getLogger } from '#main/foundation/logger.ts'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { replaceFile } from '#main/foundation/replace-file.ts'
import { recordOf } from '#shared/outside-values.ts'
import { errorCode } from '../classify-failure.ts'
import type { NativeImap } from '../native-imap.ts'

type Surroundings = Pick<NativeImap, 'appendSent'> &
  Readonly<{
    /** Used by this account only. */
    folder: string | undefined
    /** Stops the work. The files are kept. */
    signal: AbortSignal
  }>

type SentCopyRole = 'sent' | 'trash'

type UnfiledCopy = Readonly<{
  messageId: string
  /** "trash" if the user has deleted the message meanwhile. */
  read(): Promise<Readonly<{ raw: Buffer; role: SentCopyRole }>>
  /** Never rejects. */
  remove(): Promise<void>
}>

const RETRY_MS = 5000
const REFUSED_RETRY_MS = 5 * 60_000
const LONGEST_RETRY_MS = 60 * 60_000
const FILE_ENDING = '.eml'
const THROWN_AWAY_ENDING = '.trash'

const log = getLogger('main')

/** Starts with the copies that earlier sessions have left. */
export const createUnfiledCopies = ({ appendSent, folder, signal }: Surroundings) => {
  // So that a stored message is only in memory while it is uploaded.
  const inTurn = oneAtATime()

  const fileWithRetries = async (copy: UnfiledCopy, firstWaitMs: number): Promise<void> => {
    for (let waitMs = firstWaitMs; ; ) {
      try {
        await pause(waitMs, undefined, { signal, ref: false })
        await inTurn(async () => {
          const { raw, role } = await copy.read()
          await appendSent(raw, copy.messageId, role)
        })
        break
      } catch (error) {
        if (signal.aborted) return
        // The file is deleted when the user removes the account.
        if (['provider_rejected', 'ENOENT'].includes(errorCode(error))) break
        waitMs = Math.min(Math.max(2 * waitMs, minRetryDelay(error)), LONGEST_RETRY_MS)
      }
    }
    await copy.remove()
  }

  const resume = async (storedIn: string): Promise<void> => {
    for (const entry of await readdir(storedIn)) {
      const name = entry.endsWith(THROWN_AWAY_ENDING) ? entry.slice(0, -THROWN_AWAY_ENDING.length) : entry
      if (name.endsWith(FILE_ENDING))
        void fileWithRetries(storedCopy(join(storedIn, name), messageIdOf(name)), RETRY_MS)
      // An incomplete file of a process that was killed.
      else await rm(join(storedIn, entry), { force: true })
    }
  }
  const resumed = folder && resume(folder).catch(logFailure)

  return {
    /**
     * Resolves once the copy would survive the end of the process, and never rejects. Remove the copy when
     * it is filed.
     */
    async keep(raw: Buffer, messageId: string): Promise<UnfiledCopy> {
      await resumed
      const stored = folder && (await storeCopy(folder, raw, messageId).catch(logFailure))
      return stored || { messageId, read: async () => ({ raw, role: 'sent' }), remove: async () => undefined }
    },

    retry(copy: UnfiledCopy, failure: unknown): void {
      void fileWithRetries(copy, minRetryDelay(failure))
    },
  }
}

/** Files the copy in the trash instead, from where the user can still restore the message. */
export const moveUnfiledCopyToTrash = async (folder: string, messageId: string): Promise<void> => {
  const path = unfiledCopyPath(folder, messageId)
  await rename(path, path + THROWN_AWAY_ENDING).catch(logFailure)
}

/** Only a message that its mail server has accepted has an unfiled copy. */
export const hasUnfiledCopy = (folder: string, messageId: string): boolean =>
  existsSync(unfiledCopyPath(folder, messageId))

const unfiledCopyPath = (folder: string, messageId: string): string =>
  join(folder, encodeURIComponent(messageId) + FILE_ENDING)

const storeCopy = async (folder: string, raw: Buffer, messageId: string): Promise<UnfiledCopy> => {
  const path = unfiledCopyPath(folder, messageId)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await replaceFile(path, raw)
  return storedCopy(path, messageId)
}

const messageIdOf = (fileName: string): string => decodeURIComponent(fileName.slice(0, -FILE_ENDING.length))

const storedCopy = (path: string, messageId: string): UnfiledCopy => ({
  messageId,
  async read() {
    try {
      return { raw: await readFile(path), role: 'sent' }
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error
      return { raw: await readFile(path + THROWN_AWAY_ENDING), role: 'trash' }
    }
  },
  async remove() {
    for (const file of [path, path + THROWN_AWAY_ENDING]) await rm(file, { force: true }).catch(logFailure)
  },
})

/**
 * A refusal mostly means that the account is full. Until the user has made room, each attempt uploads the
 * whole message in vain.
 */
const minRetryDelay = (error: unknown): number =>
  recordOf(error).responseStatus === 'NO' ? REFUSED_RETRY_MS : RETRY_MS

/** A missing folder is no failure: nothing has ever waited there. */
const logFailure = (error: unknown): void => {
  const code = errorCode(error)
  if (code !== 'ENOENT') log.warn('[NativeMail] File of a sent copy failed', { code })
}
