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

/** Files of cloud drives for the composer. A listing shows them; a resolve makes a picked one ready to be sent. */
export const cloudFilesTable = {
  /** Both are true when it cannot be found out. */
  getConnections: operation<[], CloudConnections>(),
  /** "/" is the root. At most 200 entries, the newest first. */
  listOrvisto: operation<[path: string], readonly CloudFileEntry[]>(),
  /** Fails with the code `GOOGLE_DRIVE_REAUTH_CODE` when the user has to consent again. */
  listGoogleDrive: operation<[query: GoogleDriveQuery], GoogleDrivePage>(),
  /** Without a keyword the sites that the user follows, and popular ones. */
  listSharePointSites: operation<[keyword?: string], readonly SharePointPlace[]>(),
  listSharePointDrives: operation<[siteId: string], readonly SharePointPlace[]>(),
  listSharePointItems: operation<[query: SharePointQuery], readonly CloudFileEntry[]>(),
  resolveOrvisto: operation<[file: OrvistoFile], ResolvedCloudFile>(),
  resolveGoogleDrive: operation<[file: GoogleDriveFile], ResolvedCloudFile>(),
  resolveSharePoint: operation<[file: SharePointFile], ResolvedCloudFile>(),
  /** Answers once the browser was asked to open the consent page. */
  startGoogleDriveReauth: operation<[], true>(),
} as const
