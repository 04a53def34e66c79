// Shows the pictures of reopened drafts and quoted messages, which cite them by Content-ID. No browser can show that,
// so each picture is bound to its attachment and gets an address that can be shown. None of this edits the message:
// what is saved and sent cites them as before.

import { callMain } from '#renderer/core/bridge.ts'
import { isUploadedFileUrl } from '#renderer/core/uploaded-files.ts'
import { buildInlineAttachmentUrl, normaliseCid } from '#shared/mail/attachment-url.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { newClientId } from '../attachments/client-id.ts'
import { originGroupFields, originGroupUrlParams } from '../attachments/origin-group.ts'
import type { ComposerContext } from '../composer-context.ts'
import { wrapImgInBrokenBox } from './broken-box.ts'
import { CID_ATTRIBUTE, FILE_URL_ATTRIBUTE, INLINE_IMAGE_CLASS, UPLOADING_CLASS } from './image-marks.ts'
import { unwrapBrokenBox } from './inline-image-marks.ts'
import { collectCidImagesInDom, findCitingImages } from './inline-images.ts'
import type { createPictureUrls } from './picture-urls.ts'

type StoredPicture = Readonly<{
  /** The normalised Content-ID. */
  cid: string
  storageUrl: string
  filename: string
  mimeType?: string | null | undefined
}>

export const createImageBinding = (composer: ComposerContext<typeof createPictureUrls>) => {
  const { inputs, state, editor, log, actions } = composer

  const citedImages = () =>
    collectCidImagesInDom(editor.value ?? document.createDocumentFragment()).flatMap(({ el: image, cid }) => {
      const contentId = normaliseCid(cid)
      return contentId ? [{ image, contentId }] : []
    })

  const findInlineEntry = (cid: string, isWanted: (entry: ComposeAttachmentRef) => boolean = () => true) =>
    state.attachments.find(
      entry => entry.isInline && normaliseCid(entry.contentId) === cid && isWanted(entry),
    )

  /**
   * Loads a picture from its message. The watcher removes the mark of the running load once the picture has come, or
   * has failed.
   */
  const showFromMessage = (image: HTMLImageElement, cid: string, address: string): void => {
    image.setAttribute(CID_ATTRIBUTE, cid)
    image.classList.add(INLINE_IMAGE_CLASS, UPLOADING_CLASS)
    image.src = address
  }

  const showStored = (image: HTMLImageElement, cid: string, entry: ComposeAttachmentRef): void => {
    const { filename, mimeType, storageUrl, originMessageId, originAttachmentId } = entry
    image.setAttribute(CID_ATTRIBUTE, cid)
    if (isUploadedFileUrl(storageUrl)) {
      image.setAttribute(FILE_URL_ATTRIBUTE, storageUrl)
      image.classList.add(INLINE_IMAGE_CLASS, UPLOADING_CLASS)
      void reloadStoredPicture(image, { cid, storageUrl, filename, mimeType })
    } else if (originMessageId && originAttachmentId && state.fromAccountId) {
      image.classList.add(INLINE_IMAGE_CLASS)
      image.src = buildInlineAttachmentUrl(
        state.fromAccountId,
        originMessageId,
        originAttachmentId,
        originGroupUrlParams(entry),
      )
    } else wrapImgInBrokenBox(image, filename)
  }

  /** Loads a picture that the backend keeps. `image` already carries its Content-ID. */
  const reloadStoredPicture = async (image: HTMLImageElement, picture: StoredPicture): Promise<void> => {
    const { cid, storageUrl, filename, mimeType } = picture
    const result = await callMain(main =>
      main.mail?.fetchAttachmentBytesFromStorageUrl({ storageUrl, filename }),
    )
    if (state.composerUnmounted) return
    // An editing command may have replaced the element by a copy.
    const shown = image.isConnected ? image : findCitingImages(editor.value, cid)[0]
    if (!result.success) {
      log.warn(`inline rehydrate failed cid:${cid} reason:${result.error.message}`)
      if (shown) wrapImgInBrokenBox(shown, filename)
      return
    }
    const bytes = new Blob([new Uint8Array(result.data.bytes)], { type: mimeType || 'image/png' })
    const src = shown && actions.createPictureUrl(bytes)
    if (!src) return
    shown.src = src
    shown.classList.remove(UPLOADING_CLASS)
    unwrapBrokenBox(shown)
  }

  return {
    /** Binds the pictures of a reopened draft, which are its own attachments on the server. */
    resolveInlineCidsInDraft(): void {
      const messageId = inputs.originMail?.id
      if (!state.fromAccountId || !messageId) return
      for (const { image, contentId } of citedImages()) {
        const id = findInlineEntry(contentId)?.id
        if (id)
          showFromMessage(image, contentId, buildInlineAttachmentUrl(state.fromAccountId, messageId, id))
      }
    },

    /** Binds the pictures of a quoted message, out of which the server copies them. Returns how many the body shows. */
    inheritInlineImagesFromOrigin(origin: EmailRow): number {
      if (!origin.accountId || !origin.id) return 0
      // Only pictures with an id can be copied. A cached message may lack the ids, and a server that cannot find a
      // picture refuses the whole answer.
      const known = (origin.attachments ?? []).filter(({ id }) => id)
      const parts = new Map(known.toReversed().map(part => [normaliseCid(part.contentId), part]))
      let bound = 0
      for (const { image, contentId } of citedImages()) {
        const part = parts.get(contentId)
        if (!part) continue
        const group = originGroupFields(origin, part)
        const address = buildInlineAttachmentUrl(
          origin.accountId,
          origin.id,
          part.id,
          originGroupUrlParams(group),
        )
        showFromMessage(image, contentId, address)
        bound += 1
        if (findInlineEntry(contentId)) continue
        const entry: ComposeAttachmentRef = {
          clientId: newClientId(),
          filename: part.filename,
          mimeType: part.mimeType || 'image/png',
          size: part.size,
          isInline: true,
          contentId,
          originMessageId: origin.id,
          originAttachmentId: part.id,
          originRfcMessageId: origin.messageId,
          ...group,
          status: 'uploaded',
        }
        state.attachments = [...state.attachments, entry]
      }
      return bound
    },

    /** Binds the remaining pictures, which no server holds as part of a message yet. */
    rehydrateStorageBackedInlineImages(): void {
      for (const { image, contentId } of citedImages()) {
        const entry = findInlineEntry(contentId, ({ id }) => !id)
        if (entry && !image.hasAttribute(CID_ATTRIBUTE)) showStored(image, contentId, entry)
      }
    },

    reloadStoredPicture,
  }
}
