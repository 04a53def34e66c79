// The SMTP side of an IMAP account: its operations and their results.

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
  /** The given Message-ID, or that of the copy filed by the relay. */
  messageId: string
  platform: 'imap'
  sentCopyStatus: 'provider_saved' | 'existing' | 'appended' | 'unknown'
  /** Set when the relay has replaced the Message-ID and the new one is unknown. */
  messageIdProvisional?: true
}>

export type NativeSmtp = Readonly<{
  /** After every error except "send_outcome_unknown", the message was not sent. */
  send(
    mail: OutgoingMail,
    messageId: string,
    download: DownloadAttachment,
    options?: SendOptions,
  ): Promise<NativeSendResult>
  /** Closes for good. A message that is already being sent continues. */
  close(): void
  /**
   * Like `close`, but for quitting or signing out, which would interrupt such a message: it fails with
   * "closed" as long as it can still be stopped.
   */
  abandon(): void
}>
