// The maker's own cloud drive, which every signed-in user has.

import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { filledText, omitUndefined, readNumber, recordOf, wireList } from '#shared/read-fields.ts'
import type { CloudFileEntry, OrvistoFile, ResolvedCloudFile } from '#shared/types/cloud-files.ts'
import { getFromDrive } from './cloud-request.ts'
import { UNKNOWN_TYPE } from './private-storage.ts'

const LISTING = { filter_type: 'all', file_type: 'all', sort_by: 'modified_desc', limit: '200' }

const log = getLogger('main')

export const orvisto = (backend: BackendAccess) => ({
  async listOrvisto(path: string): Promise<readonly CloudFileEntry[]> {
    const folder = _normalizeOrvistoPath(path)
    const { items } = await getFromDrive(backend, `/api/orvisto/ls/files/${folder}`, LISTING)
    const entries = wireList(items).flatMap(parseEntry)
    // Only logs whether there is a path, since the user has named the folder.
    log.info('[CloudFiles] listOrvisto ok', { path: folder ? 'yes' : '-', count: entries.length })
    return entries
  },

  async resolveOrvistoFile(file: OrvistoFile): Promise<ResolvedCloudFile> {
    const { path, fileId, filename, mimeType, size = 0 } = file
    const action = 'resolveOrvistoFile'
    if (!path && !fileId) throw new Error(`${action}: either path or fileId is required`)
    const route = path ? _normalizeOrvistoPath(path) : '_'
    const { url } = await getFromDrive(backend, `/api/orvisto/file_wrapper_url/files/${route}`, {
      f_id: fileId ?? undefined,
      // Avoids a cached answer, whose link could have expired.
      t: String(Date.now()),
    })
    const storageUrl = filledText(url)
    if (!storageUrl) throw new Error(`${action}: server did not return a file url`)
    return omitUndefined({
      filename,
      mimeType: mimeType || UNKNOWN_TYPE,
      size,
      storageUrl,
      orvistoFileId: fileId || undefined,
      orvistoPath: path || undefined,
    })
  },
})

/**
 * Encodes each name of a path. Refuses dots, which a URL resolves even when they are encoded, and so would
 * lead to another route.
 */
const _normalizeOrvistoPath = (path: string): string => {
  const names = path.split('/').filter(name => name !== '')
  if (names.some(name => name === '.' || name === '..')) throw new Error('This path leads out of the drive')
  return names.map(encodeURIComponent).join('/')
}

const parseEntry = (value: unknown): readonly CloudFileEntry[] => {
  const item = recordOf(value)
  const [name, id, path] = [item.name, item.id, item.path].map(filledText)
  if (!name) return []
  const entry: CloudFileEntry = {
    source: 'orvisto',
    key: id ?? path ?? name,
    name,
    isDir: item.type === 'directory',
    size: readNumber(item.size) ?? 0,
    mimeType: filledText(item.mime_type),
    modifiedAt: filledText(item.modified_time),
    path,
    fileId: id,
  }
  return [omitUndefined(entry)]
}
