// Uploads the pictures and files of a prompt while the user is writing it.

import { callMain } from '#renderer/core/bridge.ts'
import { agentFileExtension } from '../../files/file-kind.ts'
import type { PrivateFileRef } from '../../session/types.ts'
import type { AttachmentChip } from './composer-state.ts'
import { imageTypeFor, resizeImage } from './shrink-image.ts'

/** The result of an upload, to be merged into the attachment's chip. */
export type UploadedFields = Readonly<{ uploading: false }> &
  Partial<Pick<AttachmentChip, 'url' | 'privateStorageUrl' | 'failed'>>

export type AskAttachments = Readonly<{ images: readonly string[]; files: readonly PrivateFileRef[] }>

export const createAttachment = (file: File): AttachmentChip => {
  // Decided by the declared type alone, not by the name or the content. The kind then selects the
  // upload method and the field that receives the address.
  const kind = file.type.startsWith('image/') ? 'image' : 'file'
  return {
    id: crypto.randomUUID(),
    kind,
    name: file.name,
    ext: agentFileExtension(file.name),
    size: file.size,
    url: '',
    previewUrl: kind === 'image' ? URL.createObjectURL(file) : '',
    privateStorageUrl: '',
    uploading: true,
    failed: false,
  }
}

/** Never rejects: a failure shows on the chip. */
export const uploadAttachment = async (
  file: File,
  { kind }: Pick<AttachmentChip, 'kind'>,
): Promise<UploadedFields> => {
  // A rejection, a refused upload and an empty address all end as a falsy value here, so the next
  // line handles them alike.
  const address = await (kind === 'image' ? uploadImage(file) : uploadFile(file)).catch(() => '')
  if (!address) return { uploading: false, failed: true }
  return { uploading: false, [kind === 'image' ? 'url' : 'privateStorageUrl']: address }
}

/** Leaves out attachments whose upload is not complete. */
export const toAskAttachments = (chips: readonly AttachmentChip[]): AskAttachments => {
  // Both flags are needed: a new chip has not failed yet, and a failed one is no longer uploading.
  const uploaded = chips.filter(({ uploading, failed }) => !uploading && !failed)
  return {
    images: uploaded.flatMap(({ kind, url }) => (kind === 'image' && url ? [url] : [])),
    files: uploaded.flatMap(({ kind, privateStorageUrl, name, ext, size }) =>
      kind === 'file' && privateStorageUrl ? [{ privateStorageUrl, name, ext, size }] : [],
    ),
  }
}

const uploadImage = async (file: File): Promise<string | undefined> => {
  // The conversion comes first because resizing has to decode the picture, which the browser
  // cannot do with a HEIC photo.
  const fileBytes = await resizeImage(await convertPhoto(file))
  // Name and type are taken from the original file, so a photo `IMG_1.HEIC` keeps that name
  // although it is sent as `image/jpeg`.
  const upload = { filename: file.name, mimeType: imageTypeFor(file), fileBytes }
  const answer = await callMain(main => main.mail?.uploadInlineImage(upload))
  return answer.success ? answer.data.fileWrapperUrl : undefined
}

/** Converts HEIC photos, which neither the browser nor the agent can read. */
const convertPhoto = async (file: File): Promise<File> => {
  const { name: filename, type: mimeType } = file
  // Matches `image/heic` and `image/heif` in any case. The end is left open, so longer types such
  // as `image/heic-sequence` match too.
  if (!/^image\/hei[cf]/i.test(mimeType)) return file
  const photo = { filename, mimeType, fileBytes: new Uint8Array(await file.arrayBuffer()) }
  const answer = await callMain(main => main.mail?.convertImageToJpeg(photo))
  const jpeg = answer.success && answer.data.jpegBytes
  // Without converted bytes the original goes on, so a failed conversion does not by itself stop
  // the upload.
  return jpeg ? new File([new Uint8Array(jpeg)], filename, { type: 'image/jpeg' }) : file
}

const uploadFile = async (file: File): Promise<string | undefined> => {
  // The type of a `File` is an empty string when it is unknown, so `||` is needed here: `??` would
  // let the empty string through.
  const mimeType = file.type || 'application/octet-stream'
  const upload = { filename: file.name, mimeType, fileBytes: new Uint8Array(await file.arrayBuffer()) }
  const answer = await callMain(main => main.mail?.uploadAgentFile(upload))
  return answer.success ? answer.data.fileWrapperUrl : undefined
}
