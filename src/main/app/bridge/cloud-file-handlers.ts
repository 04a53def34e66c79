/*
 * Lets a window browse and resolve files in the user's cloud storage, and ask for access to Google
 * Drive again. The listing and resolving handlers pass their input to `cloudFiles` inside
 * `answer`. The new grant takes a longer path: it remembers the session, has the grant address
 * prepared, and opens it in the browser only if the same session is still active.
 */
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { CloudFilesService } from '#main/mail-api/cloud-files/cloud-files-service.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import type { Shell } from '#platform/system/shell.ts'
import { launchIncrementalOauth, oauthReturnAddress } from '../account/incremental-oauth.ts'
import { answer } from './envelope.ts'
import type { HandlersOf } from './registrar.ts'

export type CloudFileServices = Readonly<{
  cloudFiles: CloudFilesService
  auth: TokenProvider
  emailApi: Pick<EmailApiService, 'getEncryptedDorovId'>
  environment: Pick<EnvProvider, 'getURL' | 'deepLinkScheme'>
  shell: Pick<Shell, 'openAddress'>
}>

/**
 * Used both in the address and in the log context, so that the log shows what was really asked
 * for.
 */
const DRIVE_SCOPES = 'gmail,drive_readonly,drive'

const log = getLogger('main')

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
    // Takes nothing from the window: the scopes and the return address are both settled in this
    // process.
    startGoogleDriveReauth: () => answer(() => startGoogleDriveReauth(services)),
  } satisfies HandlersOf<'cloudFiles'>
}

/**
 * Resolves without a value once the launch is done. It does not itself report whether the user
 * then grants access.
 */
const startGoogleDriveReauth = async (services: CloudFileServices): Promise<void> => {
  const { auth, emailApi, environment, shell } = services
  // Must be read before the launch begins, since the check below compares against the session that
  // made the request.
  const sessionId = auth.getSessionId()
  // The address holds the token of the user who has asked.
  const openExternal = async (address: string): Promise<void> => {
    // The session can change while the launch is waiting. If it was 'one' at the start and is
    // 'two' now, this throws and no page opens, so the browser does not get an address made for
    // the earlier user.
    if (auth.getSessionId() !== sessionId) throw new Error('The user has signed out')
    await shell.openAddress(address)
  }
  try {
    // The launch gets the guarded `openExternal` in place of the shell. Passing
    // `shell.openAddress` directly would lose the session check.
    await launchIncrementalOauth(
      { emailApi, openExternal, logger: log },
      {
        baseUrl: environment.getURL('/api/oauth/google/incremental'),
        params: { scopes: DRIVE_SCOPES, redirect_url: oauthReturnAddress(environment) },
        logTag: '[CloudFiles]',
        action: 'startGoogleDriveReauth',
        logContext: { scopes: DRIVE_SCOPES },
      },
    )
  } catch (error) {
    // The log line contains only what `safeMessageOf` makes of the error. The error is thrown
    // again because `answer` would otherwise report success.
    log.warn(`[CloudFiles] startGoogleDriveReauth failed reason:${safeMessageOf(error)}`)
    throw error
  }
}
