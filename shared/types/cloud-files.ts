// Files in cloud drives, as the composer lists and attaches them.

import type { ComposeAttachmentRef } from './compose.ts'

export type CloudFileSource = NonNullable<ComposeAttachmentRef['cloudSource']>

/** Whether the user has connected these drives. The maker's own drive, Orvisto, is always there. */
export type CloudConnections = Readonly<{ gdrive: boolean; sharepoint: boolean }>

/** One row of a listing. */
export type CloudFileEntry = Readonly<{
  source: CloudFileSource
  /** Unique within one listing. */
  key: string
  name: string
  isDir: boolean
  /** Size in bytes; 0 when unknown. */
  size: number
  mimeType?: string
  /** Time in the form of the source. */
  modifiedAt?: string
  /** Only for Orvisto, as is `fileId`. */
  path?: string
  fileId?: string
  /** Only for Google Drive. */
  driveFileId?: string
  /** Only for SharePoint, as is `itemId`. */
  driveId?: string
  itemId?: string
  /** Only for Google Drive and SharePoint. */
  webUrl?: string
}>

/** Lists a folder, or with `sharedWithMe` the shared files. Without either, the root of the drive. */
export type GoogleDriveQuery = Readonly<{ folderId?: string; sharedWithMe?: boolean; pageToken?: string }>

/** The last page has no `nextPageToken`. */
export type GoogleDrivePage = Readonly<{ entries: readonly CloudFileEntry[]; nextPageToken?: string }>

/** A SharePoint site, or one of its drives. */
export type SharePointPlace = Readonly<{ id: string; name: string; webUrl?: string }>

/** Without an item, lists the root of the drive. */
export type SharePointQuery = Readonly<{ driveId: string; itemId?: string }>

/** Needs `path` or `fileId`. */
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

/** A chosen file that a message can carry. Name, type and size are the server's where it sends them. */
export type ResolvedCloudFile = Readonly<{
  filename: string
  mimeType: string
  /** Size in bytes; 0 when unknown. */
  size: number
  /** A link to an Orvisto file expires after an hour. A new one is made from its id and path. */
  storageUrl: string
  orvistoFileId?: string
  orvistoPath?: string
}>

/** Code of a Google Drive listing that fails until the user consents again. */
export const GOOGLE_DRIVE_REAUTH_CODE = 'gdrive_reauth_required'
