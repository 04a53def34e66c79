// The sender of one IMAP mailbox: what can be asked of it, and what it answers.

import type { ComposeAttachmentRef, ComposeEmailData } from '#shared/types/compose.ts'

export type OutgoingMail = Pick<
  ComposeEmailData,
  | 'fromAddress'
  | 'to'
  | 'cc'
  | 'bcc'
  | 'subject'
  | 'body'
  | 'contentType'
  | 'inReplyTo'
  | 'references'
  | 'replyToMessageId'
  | 'attachments'
>

export type DownloadAttachment = (attachment: ComposeAttachmentRef) => Promise<Uint8Array>

export type SendOptions = Readonly<{
  senderName?: string
  /** An iCalendar REPLY object, which makes the message the answer to an invitation. */
  calendarReply?: Buffer
}>

export type NativeSendResult = Readonly<{
  /** The given one, or that of the copy which the relay has filed. */
  messageId: string
  platform: 'imap'
  sentCopyStatus: 'provider_saved' | 'existing' | 'appended' | 'unknown'
  /** The relay has given the message another Message-ID, which nobody has learned. */
  messageIdProvisional?: true
}>

export type NativeSmtp = Readonly<{
  /** After every failure but "send_outcome_unknown" nothing has left. */
  send(
    mail: OutgoingMail,
    messageId: string,
    download: DownloadAttachment,
    options?: SendOptions,
  ): Promise<NativeSendResult>
  /** For good. A message that is on its way to the server goes on. */
  close(): void
  /** The same before a quit or a sign-out, which would cut such a message off: it fails with "closed" while it can. */
  abandon(): void
}>
