// What goes into the decoding of a message, and what comes out.

import type { FetchMessageObject } from 'imapflow'
import type { EmailAttachment } from '#shared/types/email.ts'

/** One message of a FETCH: with its `source`, whole or without its files, or with its `headers` alone. */
export type FetchedRow = Readonly<
  Pick<
    FetchMessageObject,
    'uid' | 'source' | 'headers' | 'flags' | 'internalDate' | 'envelope' | 'bodyStructure'
  >
>

/** What decoding reads of an account's `MailCredentials`. */
export type DecodingAccount = Readonly<{
  account_id: string
  email: string
  profile: string
  charset_hints: readonly string[]
}>

/** Its `id` is the IMAP part number. */
export type AttachmentDescriptor = Pick<
  EmailAttachment,
  'id' | 'filename' | 'mimeType' | 'size' | 'contentId' | 'isInlineFromApi'
>

/** An `EmailRow` as the direct path makes it. */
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
  /** The folder, never IMAP keywords. */
  labels: readonly string[]
  hasAttachments: boolean
  attachments: readonly AttachmentDescriptor[]
  /** Both bodies are absent where only the headers were fetched. */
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
