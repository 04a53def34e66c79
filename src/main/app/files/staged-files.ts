// Writes copies of attachments that other programs can open. They are in the temporary folder, which all users of the
// machine share, so they have a folder of their own that only their user can open.

import { hash } from 'node:crypto'
import { chmod, lstat, mkdir, mkdtemp, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { safeFileName } from '#main/foundation/safe-file-name.ts'
import { UNNAMED_ATTACHMENT } from '#shared/mail/attachment-url.ts'
import type { AttachmentRequest } from '#shared/types/attachment-requests.ts'
import { markAsDownloaded } from './mark-as-downloaded.ts'
import { writeWholeFile } from './write-whole-file.ts'

const FOLDER = 'vedovud-attachments'
const KEY_LENGTH = 16

export class StagedFiles {
  readonly #usualFolder: string
  /** Used when another user owns the usual folder. */
  #ownFolder: string | undefined

  readonly #platform: NodeJS.Platform

  constructor(temporaryFolder: string, platform = process.platform) {
    this.#usualFolder = join(temporaryFolder, FOLDER)
    this.#platform = platform
  }

  /**
   * Returns the same path for the same attachment, so that copies do not accumulate. The copy is read-only, so that
   * other programs ask where to save changes.
   */
  async write(file: AttachmentRequest, bytes: Uint8Array): Promise<string> {
    const key = hash('sha256', keyOf(file)).slice(0, KEY_LENGTH)
    const folder = join(await this.#openFolder(), key)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const path = join(folder, safeFileName(file.filename) || UNNAMED_ATTACHMENT)
    const earlier = await readFile(path).catch(() => null)
    // Windows cannot replace a file that another program has open, as after it was opened before.
    if (!earlier?.equals(bytes)) {
      // Windows cannot replace a read-only file either.
      await chmod(path, 0o600).catch(ignoreMissing)
      await writeWholeFile(path, bytes, { isPrivate: true })
      await markAsDownloaded(path, this.#platform)
    }
    await chmod(path, 0o400)
    return path
  }

  async #openFolder(): Promise<string> {
    await mkdir(this.#usualFolder, { mode: 0o700 }).catch(ignoreExisting)
    if (await isPrivateFolder(this.#usualFolder)) return this.#usualFolder
    if (!this.#ownFolder || !(await isPrivateFolder(this.#ownFolder)))
      this.#ownFolder = await mkdtemp(`${this.#usualFolder}-`)
    return this.#ownFolder
  }
}

const keyOf = (file: AttachmentRequest): string => {
  const { calendarEvent, storageUrl, accountId, messageId, attachmentId } = file
  if (calendarEvent)
    return ['calendar', calendarEvent.accountEmail, calendarEvent.eventId, attachmentId].join(':')
  return storageUrl || [accountId, messageId, attachmentId].join('|')
}

const ignoreExisting = (error: NodeJS.ErrnoException): void => {
  if (error.code !== 'EEXIST') throw error
}

const ignoreMissing = (error: NodeJS.ErrnoException): void => {
  if (error.code !== 'ENOENT') throw error
}

/**
 * Whether the path is a real folder that belongs to this user alone. On Windows, every user has their own temporary
 * folder.
 */
const isPrivateFolder = async (path: string): Promise<boolean> => {
  const status = await lstat(path).catch(() => null)
  if (!status?.isDirectory()) return false
  return process.platform === 'win32' || (status.uid === process.getuid?.() && (status.mode & 0o077) === 0)
}
