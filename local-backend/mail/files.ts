// The user's files in the blob store, and the bytes behind an attachment.

import { randomUUID } from 'node:crypto'
import { type Answer, refusal } from '../answers.ts'
import { sampleBytesOf } from '../sample/attachment-bytes.ts'
import type { SampleAttachment } from '../sample/records.ts'
import { keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'

export const PRIVATE_URL_PREFIX = 'private://files/'
export const FILE_WRAPPER_PATH = '/api/files/s/'

/**
 * A file in the blob store. A link into a cloud drive expires, but a message that was written with it keeps
 * its file.
 */
type StoredFile = SampleAttachment & Readonly<{ linkEndsAt?: number }>

/** Stored files by the id at the end of their addresses. */
export const storedFiles = keptRecords<StoredFile>('file')

/**
 * Finds a file by its private reference or file-wrapper URL. Nothing is ever downloaded from such an address.
 */
export const findStoredFile = (store: UserStore, storageUrl: string): StoredFile | undefined => {
  const path = storageUrl.startsWith('private:') ? storageUrl : (URL.parse(storageUrl)?.pathname ?? '')
  const prefix = [PRIVATE_URL_PREFIX, FILE_WRAPPER_PATH].find(known => path.startsWith(known))
  return prefix ? store.of(storedFiles).get(path.slice(prefix.length)) : undefined
}

/** Stores an attachment as a file of its own, which remains when the message is deleted. */
export const storeAsFile = (store: UserStore, attachment: SampleAttachment): SampleAttachment => {
  if (attachment.storageUrl) return attachment
  const id = randomUUID()
  store.of(storedFiles).set(id, { ...attachment, id })
  return { ...attachment, storageUrl: PRIVATE_URL_PREFIX + id }
}

/** Deletes files and their bytes. Only for files that no draft, signature or sent message can refer to. */
export const deleteStoredFiles = async (store: UserStore, ids: readonly string[] = []): Promise<void> => {
  const files = store.of(storedFiles)
  const uploadIds = ids.flatMap(id => files.get(id)?.uploadId ?? [])
  for (const id of ids) files.delete(id)
  await Promise.all(uploadIds.map(store.uploads.delete))
}

/** Reads the bytes of a file. Undefined when its upload no longer exists. */
export const readFileBytes = async (store: UserStore, file: SampleAttachment) =>
  file.uploadId ? store.uploads.read(file.uploadId) : sampleBytesOf(file)

export const answerStoredFile = async (store: UserStore, file: StoredFile | undefined): Promise<Answer> =>
  file?.linkEndsAt !== undefined && file.linkEndsAt <= Date.now()
    ? refusal(403, 'link_expired', 'This link has ended')
    : fileAnswer(store, file)

/**
 * Answers with a file as a download, so that no browser shows a stranger's file as a page of this backend.
 */
export const fileAnswer = async (store: UserStore, file: SampleAttachment | undefined): Promise<Answer> => {
  const bytes = file && (await readFileBytes(store, file))
  if (!file || !bytes) return refusal(404, 'file_not_found', 'There is no such file')
  const isWellFormedType = /^[\w.+-]+\/[\w.+-]+$/.test(file.mimeType)
  return {
    status: 200,
    headers: {
      'content-type': isWellFormedType ? file.mimeType : 'application/octet-stream',
      'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(file.filename.toWellFormed())}`,
      'x-content-type-options': 'nosniff',
    },
    body: bytes,
  }
}
