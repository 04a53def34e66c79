// A server copies files only out of mail of the mailbox that sends. When the user changes to another one, the bytes of
// such files go to the backend.

import { callMain } from '#renderer/core/bridge.ts'
import { copyFromDraft } from '#shared/mail/draft-files.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'

const NO_ORIGIN = {
  id: null,
  originMessageId: null,
  originAttachmentId: null,
  originRfcMessageId: null,
  originGroupId: null,
  originGroupConversationId: null,
  originGroupPostId: null,
} as const

export const createCarriedFiles = (composer: ComposerContext<'changeAttachment' | 'uploadOne'>) => {
  const { inputs, state, actions } = composer

  const carry = async (entry: ComposeAttachmentRef, formerAccountId: string): Promise<void> => {
    const { id, clientId, filename, mimeType, originMessageId, originAttachmentId } = entry
    const draftId = inputs.currentEmailId
    if (!originMessageId || !originAttachmentId) return
    const read = (accountId: string, messageId: string, attachmentId: string) =>
      callMain(main => main.mail?.fetchAttachmentBytes({ accountId, messageId, attachmentId, filename }))
    const readFrom = (accountId: string) => read(accountId, originMessageId, originAttachmentId)
    actions.changeAttachment(clientId, { ...entry, status: 'uploading' })
    let answer = await readFrom(formerAccountId)
    // The received message may have been deleted, and the draft that is left has a copy.
    if (!answer.success && id && draftId) answer = await read(formerAccountId, draftId, id)
    if (!answer.success) {
      // It may lie in the very mailbox that the user has changed to.
      const isThere = state.fromAccountId !== null && (await readFrom(state.fromAccountId)).success
      return void actions.changeAttachment(clientId, { status: isThere ? 'uploaded' : 'failed' })
    }
    const bytes = new Uint8Array(answer.data.bytes)
    await actions.uploadOne(entry, new File([bytes], filename, { type: mimeType }))
    // Until then the agent's file names the message that still holds it.
    const isUploaded = state.attachments.some(one => one.clientId === clientId && one.storageUrl)
    if (isUploaded) actions.changeAttachment(clientId, NO_ORIGIN)
  }

  return {
    async carryFilesFrom(accountId: string): Promise<void> {
      const files = state.attachments.filter(
        ({ status, isInline, storageUrl, pageUrl }) =>
          status !== 'uploading' && !isInline && !storageUrl && !pageUrl,
      )
      // Another device may have put a file into the draft that is left.
      await Promise.all(files.map(file => carry(copyFromDraft(file, inputs.currentEmailId), accountId)))
    },
  }
}
