// Uploads files and pictures to the backend, which puts them into the message when it is saved or sent.

import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createBrokenPictures } from '../pictures/broken-pictures.ts'
import { mintContentId, stampImgUploaded } from '../pictures/inline-image-marks.ts'
import { findPendingImages } from '../pictures/inline-images.ts'
import type { createAttachmentList } from './attachment-list.ts'

type Needed = typeof createAttachmentList | typeof createBrokenPictures

type UploadOptions = Readonly<{
  /**
   * For a picture that came with HTML, which then shows as a broken one. Any other is removed, and the user is told.
   */
  onInlineFailure?: 'neutralize'
}>

/** The user may remove the entry during its upload, whose result is then ignored. */
export const createFileUpload = ({ state, editor, actions }: ComposerContext<Needed>) => {
  /** Files of this device whose upload has failed, by the client id of their entry. They are tried again. */
  const failedFiles = new Map<string | undefined, File>()
  whenServersAnswerAgain(() => {
    for (const entry of state.attachments) {
      const file = failedFiles.get(entry.clientId)
      if (!file || entry.status !== 'failed') continue
      actions.changeAttachment(entry.clientId, { status: 'uploading' })
      void uploadOne(entry, file)
    }
  })

  const finishInline = (clientId: string | undefined, fileUrl: string): void => {
    const contentId = mintContentId()
    const entry = actions.changeAttachment(clientId, {
      pageUrl: fileUrl,
      storageUrl: fileUrl,
      contentId,
      pendingId: null,
      status: 'uploaded',
      error: null,
    })
    for (const image of findPendingImages(editor.value, entry?.pendingId))
      stampImgUploaded(image, fileUrl, contentId)
  }

  const reportFailure = ({ filename }: ComposeAttachmentRef): void =>
    actions.reportAttachmentErrors(i18n.global.t('compose.imageUploadFailed', { filename }))

  const dropInline = (entry: ComposeAttachmentRef): void => {
    for (const image of findPendingImages(editor.value, entry.pendingId)) image.remove()
    state.attachments = state.attachments.filter(({ clientId }) => clientId !== entry.clientId)
    reportFailure(entry)
  }

  const fail = (clientId: string | undefined, error: unknown, { onInlineFailure }: UploadOptions): void => {
    const entry = state.attachments.find(one => one.clientId === clientId)
    if (!entry) return
    if (!entry.isInline) {
      actions.changeAttachment(clientId, { status: 'failed', error: messageOf(error) })
      if (state.composerUnmounted) reportFailure(entry)
    } else if (onInlineFailure === 'neutralize') actions.neutralizeAdoptedImg(entry, 'upload_failed')
    else dropInline(entry)
  }

  /** Never rejects: the entry tells how the upload has ended. */
  const uploadOne = async (
    entry: ComposeAttachmentRef,
    file: File,
    options: UploadOptions = {},
  ): Promise<void> => {
    const { clientId, mimeType, isInline } = entry
    try {
      const fileBytes = new Uint8Array(await file.arrayBuffer())
      const upload = { filename: file.name, mimeType, fileBytes }
      if (isInline) {
        const { fileWrapperUrl } = dataOf(await callMain(main => main.mail?.uploadInlineImage(upload)))
        finishInline(clientId, fileWrapperUrl)
      } else {
        const { storageUrl } = dataOf(await callMain(main => main.mail?.uploadAttachment(upload)))
        actions.changeAttachment(clientId, { storageUrl, status: 'uploaded', error: null })
      }
    } catch (error) {
      // A file out of another message is not tried again, because its entry still names that message.
      if (!isInline && !entry.originMessageId) failedFiles.set(clientId, file)
      fail(clientId, error, options)
    }
  }

  return {
    uploadOne,
  }
}

const dataOf = <Data>(result: IpcResult<Data>): Data => {
  if (result.success && result.data) return result.data
  throw new Error((!result.success && result.error.message) || 'upload failed')
}
