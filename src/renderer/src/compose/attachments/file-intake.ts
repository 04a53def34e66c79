// Takes files of this device into the message, whether picked, dropped or pasted.

import { callMain } from '#renderer/core/bridge.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createImagePlaceholder } from '../pictures/image-placeholder.ts'
import {
  canvasReencodeToJpeg,
  convertImagesForInline,
  type JpegConverter,
} from '../pictures/image-to-jpeg.ts'
import type { createAttachmentList } from './attachment-list.ts'
import { UNKNOWN_TYPE } from './attachment-list.ts'
import { newClientId } from './client-id.ts'
import type { createFileUpload } from './file-upload.ts'
import { createSizeLimit } from './size-limit.ts'

type Needed = typeof createImagePlaceholder | typeof createAttachmentList | typeof createFileUpload

/**
 * Types of pictures that a text can show. A recipient's mail program may know fewer, but the sender sees what they
 * send. Gmail and Outlook show no drawings (SVG).
 */
const SHOWN_IMAGE = /^image\/(?:a?png|p?jpe?g|gif|webp|avif|bmp|(?:x-|vnd\.microsoft\.)icon)$/i

/** Divides files into pictures that the text can show, and all others, which are listed below it. */
export const splitFilesByMime = (
  files: readonly File[],
): Readonly<{ images: readonly File[]; others: readonly File[] }> => {
  const { images = [], others = [] } = Object.groupBy(files, ({ type }) =>
    SHOWN_IMAGE.test(type) ? 'images' : 'others',
  )
  return { images, others }
}

type Upload = readonly [entry: ComposeAttachmentRef, file: File]

export const createFileIntake = ({ state, actions }: ComposerContext<Needed>) => {
  /** Adds the files that fit to the list, and the pictures to the text. */
  const admitFiles = async (
    given: readonly File[],
    errors: readonly string[],
  ): Promise<readonly Upload[]> => {
    const files = await convertImagesForInline(given, {
      native: convertImageViaBridge,
      canvas: canvasReencodeToJpeg,
    })
    if (files.length > 0) state.userTouchedAttachments = true
    const { images, others } = splitFilesByMime(files)

    const limit = createSizeLimit(state.attachments, state.fromAccountId)
    const fits = ({ name, size }: File, isInline = false) => limit.admit({ filename: name, size, isInline })
    const uploads: Upload[] = others.filter(file => fits(file)).map(file => [entryOfLocalFile(file), file])
    state.attachments = [...state.attachments, ...uploads.map(([entry]) => entry)]
    for (const file of images.filter(image => fits(image, true))) {
      const entry = await actions.insertInlineImagePlaceholder(file)
      if (entry) uploads.push([entry, file])
    }

    state.attachmentError = null
    actions.reportAttachmentErrors(...errors, ...limit.refusals)
    return uploads
  }

  return {
    /**
     * Adds files and uploads them. Settles when all uploads have. `errors` are what the caller has to say about the
     * same pick, drop or paste.
     */
    async processFiles(given: readonly File[], errors: readonly string[] = []): Promise<void> {
      state.filesOnTheirWay += given.length
      const uploads = await admitFiles(given, errors).finally(() => {
        state.filesOnTheirWay -= given.length
      })
      await Promise.all(uploads.map(([entry, file]) => actions.uploadOne(entry, file)))
    },
  }
}

const entryOfLocalFile = ({ name, type, size }: File): ComposeAttachmentRef => ({
  clientId: newClientId(),
  filename: name,
  mimeType: type || UNKNOWN_TYPE,
  size,
  status: 'uploading',
})

const convertImageViaBridge: JpegConverter = async file => {
  const picture = {
    filename: file.name,
    mimeType: file.type,
    fileBytes: new Uint8Array(await file.arrayBuffer()),
  }
  const result = await callMain(main => main.mail?.convertImageToJpeg(picture))
  return result.success && result.data.jpegBytes ? new Uint8Array(result.data.jpegBytes) : null
}
