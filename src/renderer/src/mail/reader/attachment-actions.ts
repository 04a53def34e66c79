// What a press on a file of the open message does. An action is offered once the main process has its operation.

import { callMain, type MainProcess, readFromMain } from '#renderer/core/bridge.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { UNNAMED_ATTACHMENT } from '#shared/mail/attachment-url.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { AttachmentPreviewInit } from '#shared/types/window-start.ts'

type Message = Pick<EmailRow, 'id' | 'accountId' | 'attachments'>

export type AttachmentSource = 'chip' | 'body_image' | 'thread_strip' | 'quoted_header'

type DownloadRequest = Readonly<{
  accountId: string
  messageId: string
  attachmentId: string
  filename: string
  openAfter: boolean
}>

/** Asked for already. They move into the bridge's table with their handlers. */
type AwaitedOperations = Readonly<{
  openAttachmentPreviewWindow?(init: AttachmentPreviewInit): Promise<IpcResult<unknown>>
  downloadAttachment?(request: DownloadRequest): Promise<IpcResult<unknown>>
}>

/** These name a file of another message of the conversation. */
const SIBLING_SOURCES: readonly AttachmentSource[] = ['thread_strip', 'quoted_header']

export const useAttachmentActions = (isScheduled: () => boolean) => {
  const { track } = useTracking()
  const canPreview = readFromMain(main => Boolean(mailOf(main)?.openAttachmentPreviewWindow))
  const canDownload = readFromMain(main => Boolean(mailOf(main)?.downloadAttachment))

  const onAttachmentClick = (
    { id: messageId, accountId, attachments: files = [] }: Message,
    attachment: EmailAttachment,
    source: AttachmentSource = 'chip',
    tier: 'image' | 'file' = source === 'body_image' ? 'image' : 'file',
  ): void => {
    if (isScheduled() && !SIBLING_SOURCES.includes(source)) return
    if (!attachment.id || !accountId || !canPreview) return
    const attachments = files.map(({ id, filename, mimeType, size }) => ({
      id,
      filename: filename ?? '',
      mimeType: mimeType ?? '',
      size: Number.isFinite(size) ? size : 0,
    }))
    const initialIndex = Math.max(
      0,
      attachments.findIndex(({ id }) => id === attachment.id),
    )
    track('mail_attachment_preview_opened', { source, tier })
    featureFunnel.start('attachment_preview', {
      surface: 'mail_detail',
      accountProvider: providerKindFromAccountId(accountId),
    })
    void callMain(main =>
      mailOf(main)?.openAttachmentPreviewWindow?.({ accountId, messageId, attachments, initialIndex }),
    )
  }

  /** The main process asks where to save it, and logs a failure. */
  const onDownloadAttachment = async (
    { id: messageId, accountId }: Message,
    attachment: EmailAttachment,
  ): Promise<void> => {
    if (isScheduled() || !attachment.id || !messageId || !accountId) return
    const filename = attachment.filename || UNNAMED_ATTACHMENT
    const request = { accountId, messageId, attachmentId: attachment.id, filename, openAfter: true }
    await callMain(main => mailOf(main)?.downloadAttachment?.(request))
  }

  return { canPreview, canDownload, onAttachmentClick, onDownloadAttachment }
}

const mailOf = (main: MainProcess): (MainProcess['mail'] & AwaitedOperations) | undefined => main.mail
