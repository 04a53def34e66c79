/*
 * Answers the page's calls about files in cloud storage. Connection, listing and resolving calls
 * go straight to the cloud files service with the page's arguments unchanged, and the answer
 * wrapper turns each outcome into the reply. Renewing the Google Drive consent takes another path
 * and opens a grant page with the account services.
 */
import { type GrantServices, openGrantPage } from '#main/app/account/grant-page.ts'
import type { CloudFilesService } from '#main/mail-api/cloud-files/cloud-files-service.ts'
import { answer } from '../../envelope.ts'
import type { HandlersOf } from '../../registrar.ts'

export type CloudFileServices = GrantServices & Readonly<{ cloudFiles: CloudFilesService }>

/**
 * The provider and scopes are fixed here, so the page can start the consent but cannot choose what
 * is asked for.
 */
const DRIVE_GRANT = {
  provider: 'google',
  scopes: 'gmail,drive_readonly,drive',
  logTag: '[CloudFiles]',
  action: 'startGoogleDriveReauth',
} as const

/**
 * The result must satisfy the full cloudFiles handler type, not a Partial of it, so a call added
 * to that type without a handler here fails to compile.
 */
export const cloudFileHandlers = (services: CloudFileServices) => {
  const { cloudFiles } = services
  return {
    getConnections: () => answer(() => cloudFiles.getConnectedSources()),
    listOrvisto: (_window, path) => answer(() => cloudFiles.listOrvisto(path)),
    listGoogleDrive: (_window, query) => answer(() => cloudFiles.listGoogleDrive(query)),
    listSharePointSites: (_window, keyword) => answer(() => cloudFiles.listSharePointSites(keyword)),
    listSharePointDrives: (_window, siteId) => answer(() => cloudFiles.listSharePointDrives(siteId)),
    listSharePointItems: (_window, query) => answer(() => cloudFiles.listSharePointItems(query)),
    resolveOrvisto: (_window, file) => answer(() => cloudFiles.resolveOrvistoFile(file)),
    resolveGoogleDrive: (_window, file) => answer(() => cloudFiles.resolveGoogleDriveFile(file)),
    resolveSharePoint: (_window, file) => answer(() => cloudFiles.resolveSharePointFile(file)),
    // Needs the whole services object, since openGrantPage uses the grant services and not
    // cloudFiles.
    startGoogleDriveReauth: () => answer(() => openGrantPage(services, DRIVE_GRANT)),
  } satisfies HandlersOf<'cloudFiles'>
}
