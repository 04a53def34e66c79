// Keeps the list of attachments in step with the pictures that the body shows. They also arrive by paste, by undo, with
// a template or from another composer, and leave with any deletion. The user is told of none of this, and it counts as
// no edit: a change of the list alone makes the host save.

import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { isUploadedFileUrl } from '#renderer/core/uploaded-files.ts'
import { normaliseCid } from '#shared/mail/attachment-url.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { createAttachmentList } from '../attachments/attachment-list.ts'
import { newClientId } from '../attachments/client-id.ts'
import type { createFileUpload } from '../attachments/file-upload.ts'
import type { ComposerContext } from '../composer-context.ts'
import { wrapImgInBrokenBox } from './broken-box.ts'
import type { createBrokenPictures } from './broken-pictures.ts'
import type { createImageBinding } from './image-binding.ts'
import {
  BROKEN_BOX_CLASS,
  CID_ATTRIBUTE,
  FILE_URL_ATTRIBUTE,
  INLINE_IMAGE_CLASS,
  PENDING_ID_ATTRIBUTE,
  UPLOADING_CLASS,
} from './image-marks.ts'
import type { createImageSelection } from './image-selection.ts'
import { clearUploadMarks, stampImgUploading, unwrapBrokenBox } from './inline-image-marks.ts'
import {
  adoptionPlanForImg,
  filenameFromDescription,
  findCitingImages,
  findPendingImages,
  mimeTypeFromFilename,
  newPendingId,
} from './inline-images.ts'
import { isMessagePicture, readMessagePicture } from './message-picture.ts'

type Needed =
  | typeof createAttachmentList
  | typeof createImageSelection
  | typeof createBrokenPictures
  | typeof createImageBinding
  | typeof createFileUpload

export const createImageWatcher = ({
  state,
  editor,
  log,
  bodyHasContent,
  actions,
}: ComposerContext<Needed>) => {
  const { track } = useTracking()

  const findInlineEntry = (cid: string): ComposeAttachmentRef | undefined =>
    state.attachments.find(({ isInline, contentId }) => isInline && normaliseCid(contentId) === cid)

  const pruneInlineRefsForRemovedSubtree = (root: HTMLElement): void => {
    for (const image of imagesOf(root)) {
      const cid = normaliseCid(image.getAttribute(CID_ATTRIBUTE))
      const pendingId = image.getAttribute(PENDING_ID_ATTRIBUTE)
      // Cutting and pasting a picture, and every resize, removes it and inserts a copy.
      const isStillShown = [findCitingImages(editor.value, cid), findPendingImages(editor.value, pendingId)]
      if (isStillShown.some(copies => copies.length > 0)) continue
      const entry = state.attachments.find(
        one =>
          one.isInline &&
          ((cid && normaliseCid(one.contentId) === cid) || (pendingId && one.pendingId === pendingId)),
      )
      if (!entry) continue
      state.attachments = state.attachments.filter(one => one !== entry)
      state.userTouchedAttachments = true
    }
  }

  const readAdoptedBytes = async (src: string, { filename, mimeType }: ComposeAttachmentRef) => {
    if (isMessagePicture(src)) return new Blob([await readMessagePicture(src, filename)], { type: mimeType })
    const response = await fetch(src)
    if (!response.ok) throw new Error(`status:${response.status}`)
    return response.blob()
  }

  /** Uploads a picture whose bytes are only on this device. */
  const adoptImgByFetch = async (image: HTMLImageElement, src: string): Promise<void> => {
    const pendingId = newPendingId()
    stampImgUploading(image, pendingId)
    const entry: ComposeAttachmentRef = {
      clientId: newClientId(),
      filename: filenameFromDescription(image.alt),
      mimeType: mimeTypeFromFilename(image.alt),
      size: 0,
      isInline: true,
      pendingId,
      status: 'uploading',
    }
    state.attachments = [...state.attachments, entry]

    const source = describeSource(src)
    const findEntry = () => state.attachments.find(({ clientId }) => clientId === entry.clientId)
    let file: File
    try {
      const bytes = await readAdoptedBytes(src, entry)
      const type = bytes.type || entry.mimeType
      file = new File([bytes], filenameFromDescription(image.alt, type), { type })
    } catch (error) {
      log.warn(`inline adoption byte fetch failed source:${source} reason:${messageOf(error)}`)
      const current = findEntry()
      if (current) actions.neutralizeAdoptedImg(current, 'fetch_failed')
      return
    }
    actions.changeAttachment(entry.clientId, { filename: file.name, size: file.size, mimeType: file.type })
    const current = findEntry()
    if (!current) return
    await actions.uploadOne(current, file, { onInlineFailure: 'neutralize' })
    if (findEntry()?.status === 'uploaded') track('compose_inline_adopted', { source })
  }

  const registerUploadedImg = (image: HTMLImageElement, contentId: string, fileUrl: string | null): void => {
    clearUploadMarks(image)
    state.attachments = [
      ...state.attachments,
      {
        clientId: newClientId(),
        filename: filenameFromDescription(image.alt),
        mimeType: mimeTypeFromFilename(image.alt),
        size: 0,
        isInline: true,
        contentId,
        storageUrl: fileUrl,
        pageUrl: fileUrl,
        pendingId: null,
        status: 'uploaded',
        error: null,
      },
    ]
    track('compose_inline_adopted', { source: 'fw_url' })
  }

  const adoptImgIfUnregistered = (image: HTMLImageElement): void => {
    const { plan, cid, pendingId, fwUrl, src } = adoptionPlanForImg(image)
    const contentId = normaliseCid(cid)
    if (contentId && findInlineEntry(contentId)) return
    if (pendingId && state.attachments.some(entry => entry.pendingId === pendingId)) return
    if (plan === 'register' && contentId) registerUploadedImg(image, contentId, fwUrl)
    if (plan === 'fetch') void adoptImgByFetch(image, src)
  }

  const showFromStorage = (image: HTMLImageElement, cid: string, storageUrl: string): void => {
    const filename = image.alt || 'image'
    const mimeType = mimeTypeFromFilename(filename)
    void actions.reloadStoredPicture(image, { cid, storageUrl, filename, mimeType })
  }

  /** Loads the picture of an inserted signature. The page cannot load its address without the session. */
  const showStoredImg = (image: HTMLImageElement): void => {
    const cid = normaliseCid(image.getAttribute(CID_ATTRIBUTE))
    const storageUrl = image.getAttribute('src')
    if (!cid || !isUploadedFileUrl(storageUrl)) return
    image.removeAttribute('src')
    showFromStorage(image, cid, storageUrl)
  }

  const reloadedImages = new WeakSet<HTMLImageElement>()
  /**
   * Loads a picture again that was copied out of an editor which has closed since: its preview ended with that. Returns
   * whether it was one.
   */
  const reloadLostPreview = (image: HTMLImageElement): boolean => {
    const cid = normaliseCid(image.getAttribute(CID_ATTRIBUTE))
    const storageUrl = image.getAttribute(FILE_URL_ATTRIBUTE)
    if (!cid || !isUploadedFileUrl(storageUrl) || !image.src.startsWith('blob:')) return false
    // Tries only once, because the backend may have no picture either.
    if (reloadedImages.has(image)) return false
    reloadedImages.add(image)
    showFromStorage(image, cid, storageUrl)
    return true
  }

  whenServersAnswerAgain(() => {
    const candidates = `.${BROKEN_BOX_CLASS} > img, img[src^="http"]`
    for (const image of editor.value?.querySelectorAll<HTMLImageElement>(candidates) ?? []) {
      if (image.naturalWidth > 0) {
        // The picture is there and only its upload has failed. It begins again as if the picture had just been pasted.
        if (adoptionPlanForImg(image).plan === 'fetch') unwrapBrokenBox(image)
        continue
      }
      if (!image.complete) continue
      const cid = normaliseCid(image.getAttribute(CID_ATTRIBUTE))
      const storageUrl = image.getAttribute(FILE_URL_ATTRIBUTE)
      if (cid && isUploadedFileUrl(storageUrl)) showFromStorage(image, cid, storageUrl)
      // Setting the address again makes the browser load it again.
      else if (isMessagePicture(image.src) || /^http/i.test(image.src)) image.setAttribute('src', image.src)
    }
  })

  const adoptInsertedSubtree = (root: HTMLElement): void => {
    for (const image of imagesOf(root)) {
      if (!editor.value?.contains(image)) continue
      // A picture whose upload has just failed would begin again and again. It no longer has a Content-ID.
      if (image.closest(`.${BROKEN_BOX_CLASS}`) && !image.hasAttribute(CID_ATTRIBUTE)) continue
      adoptImgIfUnregistered(image)
      showStoredImg(image)
      boxSourcelessImage(image)
    }
  }

  const observer = new MutationObserver(changes => {
    for (const { removedNodes, addedNodes } of changes) {
      for (const node of removedNodes) if (node instanceof HTMLElement) pruneInlineRefsForRemovedSubtree(node)
      for (const node of addedNodes) if (node instanceof HTMLElement) adoptInsertedSubtree(node)
    }
    state.bodyIsEmpty = !bodyHasContent()
    actions.followSelectedImage()
  })

  /** Listens in the capture phase, because these events do not bubble. */
  const onImageSettled = ({ type, target }: Event): void => {
    if (!(target instanceof HTMLImageElement)) return
    // The picture has been loaded from its message. Others still wait for an upload, or for bytes that come through the
    // bridge.
    if (isMessagePicture(target.src) && !target.hasAttribute(PENDING_ID_ATTRIBUTE))
      target.classList.remove(UPLOADING_CLASS)
    if (type === 'load') {
      unwrapBrokenBox(target)
      return
    }
    if (reloadLostPreview(target)) return
    // Boxes only pictures of the composer. Others, such as those of a quote, fail by the dozen, and a Content-ID only
    // says that the bytes are still to come.
    if (target.classList.contains(INLINE_IMAGE_CLASS) && !target.src.startsWith('cid:'))
      wrapImgInBrokenBox(target)
  }

  return {
    attachInlineImageObserver(): void {
      const body = editor.value
      if (!body) return
      observer.observe(body, { childList: true, characterData: true, subtree: true })
      for (const name of ['load', 'error']) body.addEventListener(name, onImageSettled, true)
      adoptInsertedSubtree(body)
    },

    detachInlineImageObserver(): void {
      observer.disconnect()
      for (const name of ['load', 'error']) editor.value?.removeEventListener(name, onImageSettled, true)
    },
  }
}

const imagesOf = (root: HTMLElement): readonly HTMLImageElement[] =>
  root instanceof HTMLImageElement ? [root] : [...root.querySelectorAll('img')]

const describeSource = (src: string): 'protocol_fetch' | 'blob' | 'data' => {
  if (isMessagePicture(src)) return 'protocol_fetch'
  return /^\s*blob:/i.test(src) ? 'blob' : 'data'
}

const boxSourcelessImage = (image: HTMLImageElement): void => {
  const marks = [PENDING_ID_ATTRIBUTE, CID_ATTRIBUTE, FILE_URL_ATTRIBUTE]
  const hasSource = image.getAttribute('src')?.trim() || marks.some(name => image.getAttribute(name))
  if (!hasSource) wrapImgInBrokenBox(image)
}
