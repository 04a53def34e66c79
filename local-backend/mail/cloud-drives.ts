// The user's cloud drives. A test can add to each list of items.

import { type Answer, json, ok, Refusal } from '../answers.ts'
import { createSampleDrives, type DriveItem } from '../sample/cloud-drives.ts'
import type { UserStore } from '../store/user-store.ts'
import { keepAsFile } from './files.ts'

type CloudDrives = ReturnType<typeof createSampleDrives>

export const cloudDrives = ({ sample }: UserStore): CloudDrives =>
  sample ? createSampleDrives(Date.now()) : { orvisto: [], google: [], sharePoint: [], sites: [] }

/** The consent page for Google Drive gives a new one. */
export const googleDriveGrant = () => ({ hasExpired: false })

/** The connectors tell of a failure within a success. */
export const connectorRefusal = (message: string): Answer => json({ status: 3, message })

export const findPickedFile = (items: readonly DriveItem[], id: string | undefined) => {
  const { file } = items.find(item => item.id === id) ?? {}
  if (!file) throw new Refusal(404, 'file_not_found', 'There is no such file in this drive')
  return file
}

/** Copies the file into the blob store, where a send finds it. */
export const answerPrivateCopy = (store: UserStore, items: readonly DriveItem[], id: string): Answer => {
  const { filename, mimeType, size, storageUrl } = keepAsFile(store, findPickedFile(items, id))
  return ok({
    data: { private_storage_url: storageUrl, file_name: filename, mime_type: mimeType, size },
  })
}
