// Uploads a file to the user's blob store, and returns the permanent reference by which messages and the
// agent refer to it.

import type { QueryParameters } from '#main/foundation/http/client-options.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { fileExtension } from '#main/foundation/safe-file-name.ts'
import { filledText, recordOf, type WireRecord } from '#shared/read-fields.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import { _uploadWithRescue, fileHints, type UploadParams, type UploadTarget } from './upload-rescue.ts'

type UploadedAttachment = Readonly<{ storageUrl: string; pageUrl: string | null }>
type WrappedFile = Readonly<{ fileWrapperUrl: string }>

const log = getLogger('main')

export const uploads = ({ transport }: MailApi) => {
  // Passes on the caller's signal, so an abort also ends the wait for an address. The tag sets
  // errors of this step apart from those of the upload.
  const askForTarget = async (action: string, path: string, file: UploadParams, query?: QueryParameters) => {
    const tag = `${action}#getUrl`
    const client = await transport.get(tag, path, query, { signal: file.signal })
    return recordOf(unwrapAnswer(client, tag).data)
  }

  const getAttachmentTarget = async (
    action: string,
    file: UploadParams,
  ): Promise<UploadTarget<UploadedAttachment>> => {
    const target = await askForTarget(action, '/api/get_upload_url', file)
    // Both addresses are demanded before a byte is sent, since a stored file without a permanent
    // reference could not be attached. The page URL is optional and becomes null.
    return {
      putUrl: requireUrl(target, 'upload_image_url', action),
      value: {
        storageUrl: requireUrl(target, 'private_storage_url', action),
        pageUrl: filledText(target.page_url) ?? null,
      },
    }
  }

  const _getFileWrapperUploadTarget = async (
    action: string,
    file: UploadParams,
  ): Promise<UploadTarget<string>> => {
    // The hints go along with this request because the PUT that follows goes straight to the blob
    // store, not through the backend.
    const target = await askForTarget(action, '/api/files/get_upload_url', file, fileHints(file))
    return {
      putUrl: requireUrl(target, 'upload_url', action),
      value: requireUrl(target, 'file_wrapper_url', action),
    }
  }

  const uploadWrapped = async (
    action: string,
    path: 'inline' | 'agent',
    file: UploadParams,
  ): Promise<WrappedFile> => {
    // Each call asks the server again, so a retry gets a new signature together with the
    // file-wrapper URL that belongs to it.
    const getTarget = () => _getFileWrapperUploadTarget(action, file)
    const outcome = await _uploadWithRescue(transport, { action, path, file, getTarget })
    log.info(describeSuccess(action, outcome.method, file))
    // Both outcomes lead to a file-wrapper URL; after a fallback it comes from the backend's
    // answer, otherwise from the target that was used.
    return { fileWrapperUrl: outcome.method === 'fallback' ? outcome.fileWrapperUrl : outcome.value }
  }

  return {
    async uploadAttachment(file: UploadParams): Promise<UploadedAttachment> {
      const action = 'uploadAttachment'
      const getTarget = () => getAttachmentTarget(action, file)
      const outcome = await _uploadWithRescue(transport, { action, path: 'mail', file, getTarget })
      const success = describeSuccess(action, outcome.method, file)
      // After a fallback the file-wrapper URL serves as the storage URL. The backend gives no page
      // URL on this way, so callers must accept null.
      if (outcome.method === 'fallback') {
        log.info(success)
        return { storageUrl: outcome.fileWrapperUrl, pageUrl: null }
      }
      // The log records whether there is a page URL, not the URL itself.
      log.info(success, { hasPageUrl: outcome.value.pageUrl !== null })
      return outcome.value
    },

    /** The backend only embeds a picture of the body if it has a file-wrapper URL. */
    uploadInlineImage: (file: UploadParams) => uploadWrapped('uploadInlineImage', 'inline', file),

    /** The agent's sandbox can only read file-wrapper URLs. */
    uploadAgentFile: (file: UploadParams) => uploadWrapped('uploadAgentFile', 'agent', file),
  }
}

/**
 * The error names the absent field but does not quote the answer, which may hold a signed address.
 * When thrown for the first target, it ends the upload; during the retry, it leads on to the
 * fallback.
 */
const requireUrl = (target: WireRecord, key: string, action: string): string => {
  const url = filledText(target[key])
  if (url) return url
  throw new MailApiError({ message: `${action}: server did not return ${key}` })
}

/** A file name can reveal as much as the message itself, so only its ending is logged. */
const describeSuccess = (action: string, method: string, { filename, fileBytes }: UploadParams): string =>
  `[MailApi] ${action} ok method:${method} filename:*.${fileExtension(filename)} size:${fileBytes.byteLength}`
