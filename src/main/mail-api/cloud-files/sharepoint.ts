// Lists and resolves files in SharePoint and OneDrive: a site has drives, and a drive has folders and files.

import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, omitUndefined, readNumber, recordOf, wireList } from '#shared/read-fields.ts'
import type {
  CloudFileEntry,
  ResolvedCloudFile,
  SharePointFile,
  SharePointPlace,
  SharePointQuery,
} from '#shared/types/cloud-files.ts'
import { getFromDrive, postToDrive } from './cloud-request.ts'
import { _resolvedFromPrivateUrl, UNKNOWN_TYPE } from './private-storage.ts'

const PATH = '/api/microsoft/sharepoint'
/** Finds popular sites and those that the user follows. */
const ANY_SITE = '*'

const log = getLogger('main')

/**
 * The ids lead from one method to the next: a site's id lists its drives, a drive's id lists its
 * items, and an entry's driveId and itemId together resolve the file.
 */
export const sharePoint = (backend: BackendAccess) => ({
  async listSharePointSites(keyword?: string): Promise<readonly SharePointPlace[]> {
    // A keyword of spaces is trimmed to an empty text, which getFromDrive would leave out of the
    // query. Hence || instead of ??, so that it also becomes ANY_SITE.
    const { data } = await getFromDrive(backend, `${PATH}/search_sites`, {
      keyword: keyword?.trim() || ANY_SITE,
    })
    // The order of the keys is their precedence: name is used only if displayName is missing or
    // empty.
    return parsePlaces(data, 'displayName', 'name')
  },

  async listSharePointDrives(siteId: string): Promise<readonly SharePointPlace[]> {
    const { data } = await getFromDrive(backend, `${PATH}/list_drives`, { site_id: siteId })
    return parsePlaces(data, 'name')
  },

  async listSharePointItems({ driveId, itemId }: SharePointQuery): Promise<readonly CloudFileEntry[]> {
    // Without an itemId, item_id is left out, and the request names only the drive.
    const query = { drive_id: driveId, item_id: itemId }
    const { items } = await getFromDrive(backend, `${PATH}/list_items`, query)
    // The driveId comes from the query, not from the item, because resolving an entry later needs
    // both ids.
    const entries = wireList(items).flatMap(item => parseEntry(item, driveId))
    log.info('[CloudFiles] listSharePointItems ok', { count: entries.length })
    return entries
  },

  async resolveSharePointFile(file: SharePointFile): Promise<ResolvedCloudFile> {
    const { driveId, itemId, mimeType } = file
    const answer = await postToDrive(backend, `${PATH}/get_file_url`, {
      driveId,
      itemId,
      mimeType: mimeType || UNKNOWN_TYPE,
    })
    // The request has not sent the filename. It serves here as the fallback if the answer has no
    // name.
    return _resolvedFromPrivateUrl(answer, file)
  },
})

/**
 * A place without an id is dropped, since nothing could be listed in it. One without a name is
 * shown by its id.
 */
const parsePlaces = (list: unknown, ...nameKeys: readonly string[]): readonly SharePointPlace[] =>
  wireList(list).flatMap(value => {
    const place = recordOf(value)
    const id = filledText(place.id)
    if (!id) return []
    const name = nameKeys.map(key => filledText(place[key])).find(text => text !== undefined) ?? id
    return [omitUndefined({ id, name, webUrl: filledText(place.webUrl) })]
  })

const parseEntry = (value: unknown, driveId: string): readonly CloudFileEntry[] => {
  const item = recordOf(value)
  const [id, name] = [item.id, item.name].map(filledText)
  // Stricter than parsePlaces: an item without a name is dropped, too.
  if (!id || !name) return []
  const entry: CloudFileEntry = {
    source: 'sharepoint',
    key: id,
    name,
    isDir: isRecord(item.folder),
    size: readNumber(item.size) ?? 0,
    mimeType: filledText(recordOf(item.file).mimeType),
    modifiedAt: filledText(item.lastModifiedDateTime),
    driveId,
    itemId: id,
    webUrl: filledText(item.webUrl),
  }
  return [omitUndefined(entry)]
}
