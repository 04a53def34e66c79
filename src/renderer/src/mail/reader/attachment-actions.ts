// Opens and downloads the files of the open message.

import { callMain, readFromMain } from '#renderer/core/bridge.ts'
import { reportFailedDownload } from '#renderer/core/failed-download.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { UNNAMED_ATTACHMENT } from '#shared/mail/attachment-url.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'

type Message = Pick<EmailRow, 'id' | 'accountId' | 'attachments'>

export type AttachmentSource = 'chip' | 'body_image' | 'thread_strip' | 'quoted_header'

/** Sources whose files can belong to other messages of the conversation. */
const SIBLING_SOURCES: readonly AttachmentSource[] = ['thread_strip', 'quoted_header']

export const useAttachmentActions = (isScheduled: () => boolean) => {
  const { track } = useTracking()
  // Both are read once, when the composable is called, and do not follow later changes of the
  // bridge.
  const canPreview = readFromMain(main => Boolean(main.mail?.openAttachmentPreviewWindow))
  const canDownload = readFromMain(main => Boolean(main.mail?.downloadAttachment))

  const onAttachmentClick = (
    { id: messageId, accountId, attachments: files = [] }: Message,
    attachment: EmailAttachment,
    source: AttachmentSource = 'chip',
    tier: 'image' | 'file' = source === 'body_image' ? 'image' : 'file',
  ): void => {
    // While the message is scheduled, its own files stay closed: a click from "chip" or
    // "body_image" ends here, but the sibling sources pass.
    if (isScheduled() && !SIBLING_SOURCES.includes(source)) return
    if (!attachment.id || !accountId || !canPreview) return
    // Keeps the order of the message's files, since the index below counts in this list. A missing
    // or non-finite size becomes 0.
    const attachments = files.map(({ id, filename, mimeType, size }) => ({
      id,
      filename: filename ?? '',
      mimeType: mimeType ?? '',
      size: Number.isFinite(size) ? size : 0,
    }))
    // A clicked file that is not among the message's files gives -1, which is raised to 0, so the
    // preview starts at the first file.
    const initialIndex = Math.max(
      0,
      attachments.findIndex(({ id }) => id === attachment.id),
    )
    // Counted before the window is requested, so the numbers tell of clicks that passed the
    // checks, not of windows that opened.
    track('mail_attachment_preview_opened', { source, tier })
    featureFunnel.start('attachment_preview', {
      surface: 'mail_detail',
      accountProvider: providerKindFromAccountId(accountId),
    })
    void callMain(main =>
      main.mail?.openAttachmentPreviewWindow({ accountId, messageId, attachments, initialIndex }),
    )
  }

  const onDownloadAttachment = async (
    { id: messageId, accountId }: Message,
    attachment: EmailAttachment,
  ): Promise<void> => {
    // No source is passed here, so a scheduled message refuses every download, also of files that
    // the preview would open from a sibling source.
    if (isScheduled() || !attachment.id || !messageId || !accountId) return
    const filename = attachment.filename || UNNAMED_ATTACHMENT
    const request = { accountId, messageId, attachmentId: attachment.id, filename, openAfter: true }
    await reportFailedDownload(callMain(main => main.mail?.downloadAttachment(request)))
  }

  return { canPreview, canDownload, onAttachmentClick, onDownloadAttachment }
}
