// The sample user's cloud drives. Tests can add items to each list.

import { type Answer, json, ok, Refusal } from '../answers.ts'
import { createSampleDrives, type DriveItem } from '../sample/cloud-drives.ts'
import type { UserStore } from '../store/user-store.ts'
import { storeAsFile } from './files.ts'

type CloudDrives = ReturnType<typeof createSampleDrives>

export const cloudDrives = ({ sample }: UserStore): CloudDrives =>
  sample ? createSampleDrives(Date.now()) : { orvisto: [], google: [], sharePoint: [], sites: [] }

/** Whether the consent for Google Drive has expired. Its consent page renews it. */
export const googleDriveGrant = () => ({ hasExpired: false })

/** Refuses with HTTP status 200, as these services do. */
export const connectorRefusal = (message: string): Answer => json({ status: 3, message })

export const findPickedFile = (items: readonly DriveItem[], id: string | undefined) => {
  const { file } = items.find(item => item.id === id) ?? {}
  if (!file) throw new Refusal(404, 'file_not_found', 'There is no such file in this drive')
  return file
}

/** Copies a file from a drive into the blob store, so that it can be attached to mail. */
export const answerPrivateCopy = (store: UserStore, items: readonly DriveItem[], id: string): Answer => {
  const { filename, mimeType, size, storageUrl } = storeAsFile(store, findPickedFile(items, id))
  return ok({
    data: { private_storage_url: storageUrl, file_name: filename, mime_type: mimeType, size },
  })
}
