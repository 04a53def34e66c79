import { isRecord } from '#shared/outside-values.ts'
import { filledText, readNumber, type WireRecord } from '#shared/read-fields.ts'
import type { ResolvedCloudFile } from '#shared/types/cloud-files.ts'

type Asked = Readonly<{ filename: string; mimeType?: string }>

export const UNKNOWN_TYPE = 'application/octet-stream'

/**
 * Reads the address of a file that the backend has copied into its own storage. For an exported document the
 * backend has chosen name and type.
 */
export const _resolvedFromPrivateUrl = (answer: WireRecord, asked: Asked): ResolvedCloudFile => {
  const payload = isRecord(answer.data) ? answer.data : answer
  const storageUrl = filledText(payload.private_storage_url)
  if (!storageUrl) throw new Error('cloud file resolve: server did not return private_storage_url')
  return {
    filename: filledText(payload.file_name) ?? filledText(payload.name) ?? asked.filename,
    mimeType:
      filledText(payload.mime_type) ?? filledText(payload.content_type) ?? (asked.mimeType || UNKNOWN_TYPE),
    size: readNumber(payload.size) ?? readNumber(payload.file_size) ?? 0,
    storageUrl,
  }
}
