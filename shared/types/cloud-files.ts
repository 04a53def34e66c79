// Files that lie in a cloud drive, as the composer lists and attaches them.

import type { ComposeAttachmentRef } from './compose.ts'

export type CloudFileSource = NonNullable<ComposeAttachmentRef['cloudSource']>

/** Whether the user has connected these drives. The maker's own one is always there. */
export type CloudConnections = Readonly<{ gdrive: boolean; sharepoint: boolean }>

/** One row of a listing. */
export type CloudFileEntry = Readonly<{
  source: CloudFileSource
  /** Tells the rows of one listing apart. */
  key: string
  name: string
  isDir: boolean
  /** In bytes; 0 when unknown. */
  size: number
  mimeType?: string
  /** As the source writes it. */
  modifiedAt?: string
  /** Orvisto only. */
  path?: string
  fileId?: string
  /** Google Drive only. */
  driveFileId?: string
  /** SharePoint only. */
  driveId?: string
  itemId?: string
  /** Google Drive and SharePoint. */
  webUrl?: string
}>

/** The shared collection wins over a folder; neither means the root of the drive. */
export type GoogleDriveQuery = Readonly<{ folderId?: string; sharedWithMe?: boolean; pageToken?: string }>

/** The last page has no token. */
export type GoogleDrivePage = Readonly<{ entries: readonly CloudFileEntry[]; nextPageToken?: string }>

/** A SharePoint site, or one of its drives. */
export type SharePointPlace = Readonly<{ id: string; name: string; webUrl?: string }>

/** Without an item it is the root of the drive. */
export type SharePointQuery = Readonly<{ driveId: string; itemId?: string }>

/** One of `path` and `fileId` is needed. */
export type OrvistoFile = Readonly<{
  path?: string | null
  fileId?: string | null
  filename: string
  mimeType?: string
  size?: number
}>

export type GoogleDriveFile = Readonly<{
  fileId: string
  filename: string
  mimeType?: string
  webUrl?: string
}>

export type SharePointFile = Readonly<{
  driveId: string
  itemId: string
  filename: string
  mimeType?: string
}>

/** A picked file that a message can carry. Name, type and size are the server's where it gives them. */
export type ResolvedCloudFile = Readonly<{
  filename: string
  mimeType: string
  /** In bytes; 0 when unknown. */
  size: number
  /** A link to an Orvisto file ends after an hour; its id and path get a new one. */
  storageUrl: string
  orvistoFileId?: string
  orvistoPath?: string
}>

/** The code of a Google Drive listing that fails until the user consents again. */
export const GOOGLE_DRIVE_REAUTH_CODE = 'gdrive_reauth_required'
