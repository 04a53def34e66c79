// A server copies files only out of mail of the mailbox that sends. When the user changes to another one, the bytes of
// such files go to the backend.

import { callMain } from '#renderer/core/bridge.ts'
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

export const createCarriedFiles = ({ state, actions }: ComposerContext<'changeAttachment' | 'uploadOne'>) => {
  const carry = async (entry: ComposeAttachmentRef, accountId: string): Promise<void> => {
    const { clientId, filename, mimeType, originMessageId, originAttachmentId } = entry
    if (!originMessageId || !originAttachmentId) return
    actions.changeAttachment(clientId, { status: 'uploading' })
    const file = { accountId, messageId: originMessageId, attachmentId: originAttachmentId, filename }
    const answer = await callMain(main => main.mail?.fetchAttachmentBytes(file))
    // It may lie in the very mailbox that the user has changed to.
    if (!answer.success) return void actions.changeAttachment(clientId, { status: 'uploaded' })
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
          status === 'uploaded' && !isInline && !storageUrl && !pageUrl,
      )
      await Promise.all(files.map(entry => carry(entry, accountId)))
    },
  }
}
