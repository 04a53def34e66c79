import type {
  CloudConnections,
  CloudFileEntry,
  GoogleDriveFile,
  GoogleDrivePage,
  GoogleDriveQuery,
  OrvistoFile,
  ResolvedCloudFile,
  SharePointFile,
  SharePointPlace,
  SharePointQuery,
} from '#shared/types/cloud-files.ts'
import { operation } from './table.ts'

/**
 * Files in cloud drives, for the composer. The `list` operations show them; a `resolve` operation makes a
 * chosen one ready to be sent.
 */
export const cloudFilesTable = {
  /** Reports both drives as connected when it cannot find out. */
  getConnections: operation<[], CloudConnections>(),
  /** Lists a folder, where "/" is the root. Returns at most 200 entries, the newest first. */
  listOrvisto: operation<[path: string], readonly CloudFileEntry[]>(),
  /** Fails with the code `GOOGLE_DRIVE_REAUTH_CODE` when the user has to consent again. */
  listGoogleDrive: operation<[query: GoogleDriveQuery], GoogleDrivePage>(),
  /** Without a keyword, lists popular sites and those that the user follows. */
  listSharePointSites: operation<[keyword?: string], readonly SharePointPlace[]>(),
  listSharePointDrives: operation<[siteId: string], readonly SharePointPlace[]>(),
  listSharePointItems: operation<[query: SharePointQuery], readonly CloudFileEntry[]>(),
  resolveOrvisto: operation<[file: OrvistoFile], ResolvedCloudFile>(),
  resolveGoogleDrive: operation<[file: GoogleDriveFile], ResolvedCloudFile>(),
  resolveSharePoint: operation<[file: SharePointFile], ResolvedCloudFile>(),
  /** Returns once the browser was asked to open the consent page. */
  startGoogleDriveReauth: operation<[], true>(),
} as const
