// Uploads files when the user changes the sending account: a server copies files and pictures only out of mail of that
// account.

import { callMain } from '#renderer/core/bridge.ts'
import { normaliseCid } from '#shared/mail/attachment-url.ts'
import { copyFromDraft } from '#shared/mail/draft-files.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createBrokenPictures } from '../pictures/broken-pictures.ts'
import { clearUploadMarks, stampImgUploading } from '../pictures/inline-image-marks.ts'
import { findCitingImages, findPendingImages, newPendingId } from '../pictures/inline-images.ts'
import type { createAttachmentList } from './attachment-list.ts'
import type { createFileUpload } from './file-upload.ts'

const NO_ORIGIN = {
  id: null,
  originMessageId: null,
  originAttachmentId: null,
  originRfcMessageId: null,
  originGroupId: null,
  originGroupConversationId: null,
  originGroupPostId: null,
} as const

type Needed = typeof createAttachmentList | typeof createBrokenPictures | typeof createFileUpload

export const createCarriedFiles = (composer: ComposerContext<Needed>) => {
  const { inputs, state, editor, actions } = composer

  /** Marks the pictures of the text with an id by which the upload finds them. */
  const markPictures = ({ contentId }: ComposeAttachmentRef): string => {
    const pendingId = newPendingId()
    for (const image of findCitingImages(editor.value, normaliseCid(contentId)))
      stampImgUploading(image, pendingId)
    return pendingId
  }

  const handleUnreadable = (entry: ComposeAttachmentRef, isThere: boolean): void => {
    // The chips do not show a picture, so nobody could remove it there.
    if (entry.isInline && !isThere) {
      actions.neutralizeAdoptedImg(entry, 'fetch_failed')
      return
    }
    findPendingImages(editor.value, entry.pendingId).forEach(clearUploadMarks)
    actions.changeAttachment(entry.clientId, { pendingId: null, status: isThere ? 'uploaded' : 'failed' })
  }

  const carry = async (listed: ComposeAttachmentRef, formerAccountId: string): Promise<void> => {
    const { id, clientId, filename, mimeType, originMessageId, originAttachmentId } = listed
    const draftId = inputs.currentEmailId
    if (!originMessageId || !originAttachmentId) return
    const read = (accountId: string, messageId: string, attachmentId: string) =>
      callMain(main => main.mail?.fetchAttachmentBytes({ accountId, messageId, attachmentId, filename }))
    const readFrom = (accountId: string) => read(accountId, originMessageId, originAttachmentId)
    const entry = { ...listed, pendingId: listed.isInline ? markPictures(listed) : null }
    actions.changeAttachment(clientId, { ...entry, status: 'uploading' })
    let answer = await readFrom(formerAccountId)
    // The received message may have been deleted. The former draft has a copy then.
    if (!answer.success && id && draftId) answer = await read(formerAccountId, draftId, id)
    if (!answer.success) {
      // The file may be in the very account that the user has changed to.
      const isThere = state.fromAccountId !== null && (await readFrom(state.fromAccountId)).success
      return handleUnreadable(entry, isThere)
    }
    const bytes = new Uint8Array(answer.data.bytes)
    const file = new File([bytes], filename, { type: mimeType })
    await actions.uploadOne(entry, file, { onInlineFailure: 'neutralize' })
    // Until its upload has ended, the entry names the message that still holds the file.
    const isUploaded = state.attachments.some(one => one.clientId === clientId && one.storageUrl)
    if (isUploaded) actions.changeAttachment(clientId, NO_ORIGIN)
  }

  return {
    /** `accountId` is the account from which the message was to leave until now. */
    async carryFilesFrom(accountId: string): Promise<void> {
      const files = state.attachments.filter(
        ({ status, storageUrl, pageUrl }) => status !== 'uploading' && !storageUrl && !pageUrl,
      )
      // Another device may have added a file to the former draft.
      await Promise.all(files.map(file => carry(copyFromDraft(file, inputs.currentEmailId), accountId)))
    },
  }
}
