/*
 * Lists the files of a sample Google Drive page by page and provides a private copy of a picked
 * file. Both routes first check that the drive is connected, and the listing also checks whether
 * access has expired. The listing then filters one folder, sorts it, skips the earlier pages and
 * cuts one page, in this order, because the page token refers to a position in the sorted files.
 */
import { z } from 'zod'
import { GOOGLE_FOLDER_TYPE } from '#shared/mail/google-file-types.ts'
import { connectedTools } from '../../agent/connectors.ts'
import { json, ok, Refusal } from '../../answers.ts'
import {
  answerPrivateCopy,
  cloudDrives,
  connectorRefusal,
  googleDriveGrant,
} from '../../mail/cloud-drives.ts'
import { userRoute } from '../../router.ts'
import { type DriveItem, GOOGLE_ROOT, GOOGLE_SHARED } from '../../sample/cloud-drives.ts'
import type { UserStore } from '../../store/user-store.ts'

/**
 * Only one order is accepted, and it is the one that foldersFirst produces. The limit comes as
 * text and must be a whole number above zero.
 */
const Listing = z.object({
  limit: z.coerce.number().int().positive(),
  order_by: z.literal('folder_name'),
  folder_id: z.string().default(GOOGLE_ROOT),
  shared_with_me: z.literal('true').optional(),
  /** The id of the last file on the previous page. */
  page_token: z.string().optional(),
})
const Picked = z.object({ fileId: z.string(), name: z.string(), mimeType: z.string(), url: z.string() })

const isConnected = (store: UserStore): boolean => store.of(connectedTools).services.has('google_drive')

/**
 * Built once and returned by both routes, since it holds nothing about the request.
 */
const notConnected = connectorRefusal('Google Drive is not connected')

/**
 * A folder comes first, then Google's own kinds, then the type of a stored file. The kind
 * "document" gives "application/vnd.google-apps.document". An item with none of these has no type.
 */
const typeOf = ({ isFolder, googleKind, file }: DriveItem): string | undefined => {
  if (isFolder) return GOOGLE_FOLDER_TYPE
  return googleKind ? `application/vnd.google-apps.${googleKind}` : file?.mimeType
}

/**
 * Compares digits as numbers, so "Report 2" comes before "Report 10".
 */
const names = new Intl.Collator('en', { numeric: true })

/**
 * If only the other one is a folder, 1 - 0 gives 1 and it moves ahead. Two folders or two files
 * give 0, so the names decide.
 */
const foldersFirst = (one: DriveItem, other: DriveItem): number =>
  Number(other.isFolder) - Number(one.isFolder) || names.compare(one.name, other.name)

/**
 * For the files a, b, c, d and the token b, the result is c and d. The token must be a file of
 * this same folder, otherwise the request is refused instead of starting over. After the last file
 * the rest is empty.
 */
const afterToken = (files: readonly DriveItem[], token: string | undefined): readonly DriveItem[] => {
  if (token === undefined) return files
  const last = files.findIndex(({ id }) => id === token)
  if (last === -1) throw new Refusal(400, 'invalid_page_token', 'There is no such page')
  return files.slice(last + 1)
}

export default [
  userRoute('GET /api/google-drive/files', (request, store) => {
    if (!isConnected(store)) return notConnected
    if (store.of(googleDriveGrant).hasExpired)
      return json({
        status: 'AUTH_EXPIRED',
        action: 'reauth_required',
        message: 'Google no longer lets Vedovud read this drive',
      })
    const asked = request.readQuery(Listing)
    // The flag for shared files wins over a folder id, even when both are sent.
    const folderId = asked.shared_with_me ? GOOGLE_SHARED : asked.folder_id
    // The filter makes a new array, so sorting in place leaves the stored order alone.
    const files = store
      .of(cloudDrives)
      .google.filter(({ parentId }) => parentId === folderId)
      .sort(foldersFirst)
    const rest = afterToken(files, asked.page_token)
    const page = rest.slice(0, asked.limit)
    // With five files left and a limit of two, the token is the id of the second. If the page
    // holds all that is left, the token is null and the client stops.
    return ok({
      files: page.map(item => ({
        id: item.id,
        name: item.name,
        mimeType: typeOf(item),
        // Google sends the size as a string, and none for its own documents.
        size: item.googleKind ? undefined : item.file?.size.toString(),
        modifiedTime: new Date(item.modifiedAt).toISOString(),
        webViewLink: `https://drive.google.example/file/${item.id}`,
      })),
      shared_with_me: asked.shared_with_me === 'true',
      next_page_token: rest.length > page.length ? page.at(-1)?.id : null,
    })
  }),

  userRoute('POST /api/get_gdrive_uploaded_url', (request, store) => {
    const { fileId } = request.readBody(Picked)
    return isConnected(store) ? answerPrivateCopy(store, store.of(cloudDrives).google, fileId) : notConnected
  }),
]
