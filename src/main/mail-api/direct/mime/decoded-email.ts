// The input and output of decoding a message.

import type { FetchMessageObject } from 'imapflow'
import type { EmailAttachment } from '#shared/types/email.ts'

/** One message of a FETCH: with its `source`, complete or without its files, or with only its `headers`. */
export type FetchedRow = Readonly<
  Pick<
    FetchMessageObject,
    'uid' | 'source' | 'headers' | 'flags' | 'internalDate' | 'envelope' | 'bodyStructure'
  >
>

/** The fields of an account's `MailCredentials` that decoding needs. */
export type DecodingAccount = Readonly<{
  account_id: string
  email: string
  profile: string
  charset_hints: readonly string[]
}>

/** The `id` is the IMAP part number. */
export type AttachmentDescriptor = Pick<
  EmailAttachment,
  'id' | 'filename' | 'mimeType' | 'size' | 'contentId' | 'isInlineFromApi'
>

/** An `EmailRow` as the direct route produces it. */
export type DecodedEmail = Readonly<{
  id: string
  threadId: string
  accountId: string
  accountEmail: string
  platform: 'imap'
  subject: string
  snippet: string
  from: string
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  replyTo: string | null
  date: string
  receivedAt?: string
  unread: boolean
  isStarred: boolean
  isDraft: boolean
  folderId: string
  /** Contains the folder, never IMAP keywords. */
  labels: readonly string[]
  hasAttachments: boolean
  attachments: readonly AttachmentDescriptor[]
  /** Both bodies are absent when only the headers were fetched. */
  textBody?: string | null
  htmlBody?: string | null
  messageId?: string
  inReplyTo?: string
  references: readonly string[]
  unsubscribe?: true
  imapRelayRewritesId?: true
  /** The iCalendar text of the first calendar part. */
  calendarData?: string
}>
