/*
 * Turns the backend's answers about Google Drive into the entries and resolved files of the shared
 * types. A listing returns one page at a time: the caller passes its nextPageToken back as
 * pageToken until an answer comes without one. Resolving sends the data of a chosen file and gets
 * the address of the backend's copy. Nothing is kept between calls, and every failure rejects,
 * with a class of its own for expired consent.
 */
import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { GOOGLE_FOLDER_TYPE, isGoogleTypeWithoutExport } from '#shared/mail/google-file-types.ts'
import { filledText, omitUndefined, readNumber, recordOf, wireList } from '#shared/read-fields.ts'
import {
  type CloudFileEntry,
  GOOGLE_DRIVE_REAUTH_CODE,
  type GoogleDriveFile,
  type GoogleDrivePage,
  type GoogleDriveQuery,
  type ResolvedCloudFile,
} from '#shared/types/cloud-files.ts'
import { getFromDrive, postToDrive } from './cloud-request.ts'
import { _resolvedFromPrivateUrl, UNKNOWN_TYPE } from './private-storage.ts'

/** Thrown when the user's consent has expired and must be given again. */
export class CloudFilesReauthError extends Error {
  override readonly name = 'CloudFilesReauthError'
  /**
   * A shared constant, so that a caller can recognise the error by its code as well as by its
   * class.
   */
  readonly code = GOOGLE_DRIVE_REAUTH_CODE
}

const log = getLogger('main')

export const googleDrive = (backend: BackendAccess) => ({
  /** Lists folders first, then by name, across all pages. */
  async listGoogleDrive(query: GoogleDriveQuery = {}): Promise<GoogleDrivePage> {
    const { folderId, sharedWithMe = false, pageToken } = query
    // The shared listing wins over a folder: with sharedWithMe, folderId is not sent at all.
    const answer = await getFromDrive(backend, '/api/google-drive/files', {
      limit: '100',
      order_by: 'folder_name',
      ...(sharedWithMe ? { shared_with_me: 'true' } : { folder_id: folderId }),
      page_token: pageToken,
    })
    // getFromDrive has already thrown for a failed HTTP status, so here only the body can tell
    // that consent has expired.
    if (answer.action === 'reauth_required' || answer.status === 'AUTH_EXPIRED') {
      log.warn('[CloudFiles] listGoogleDrive reauth_required')
      throw new CloudFilesReauthError(
        filledText(answer.message) ?? 'Google Drive access needs to be re-authorized',
      )
    }
    // An older backend ignores this parameter, and returns the user's own files.
    if (sharedWithMe && answer.shared_with_me !== true) {
      log.warn('[CloudFiles] listGoogleDrive shared_with_me not honored by backend')
      throw new Error('listGoogleDrive: backend did not scope the listing to shared_with_me')
    }
    // Unusable items are dropped, so a page can be short or even empty while more follow. Only the
    // token tells whether the list has ended.
    const entries = wireList(answer.files).flatMap(parseEntry)
    const nextPageToken = filledText(answer.next_page_token)
    const page = { shared: sharedWithMe, paged: Boolean(pageToken), hasMore: Boolean(nextPageToken) }
    log.info('[CloudFiles] listGoogleDrive ok', { count: entries.length, ...page })
    return omitUndefined({ entries, nextPageToken })
  },

  async resolveGoogleDriveFile(file: GoogleDriveFile): Promise<ResolvedCloudFile> {
    const { fileId, filename, mimeType, webUrl = '' } = file
    // Checked before the request, so that the backend is never asked for such a file.
    if (isGoogleTypeWithoutExport(mimeType))
      throw new Error(`Cannot attach this Google file type: ${mimeType}`)
    const answer = await postToDrive(backend, '/api/get_gdrive_uploaded_url', {
      fileId,
      name: filename,
      mimeType: mimeType || UNKNOWN_TYPE,
      url: webUrl,
    })
    return _resolvedFromPrivateUrl(answer, file)
  },
})

/**
 * Returns an array of one entry or none, which flatMap joins. An item without a type is kept, and
 * counts as a file.
 */
const parseEntry = (value: unknown): readonly CloudFileEntry[] => {
  const file = recordOf(value)
  const [id, name, mimeType] = [file.id, file.name, file.mimeType].map(filledText)
  if (!id || !name) return []
  const entry: CloudFileEntry = {
    source: 'gdrive',
    key: id,
    name,
    isDir: mimeType === GOOGLE_FOLDER_TYPE,
    size: readNumber(file.size) ?? 0,
    mimeType,
    modifiedAt: filledText(file.modifiedTime),
    driveFileId: id,
    webUrl: filledText(file.webViewLink),
  }
  return [omitUndefined(entry)]
}
