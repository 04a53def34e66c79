// The records of the sample mail. The local backend uses them for all mail that it has in memory.

import type { Language } from './languages/language.ts'

export type SampleContact = Readonly<{ name: string; address: string }>

export type SampleAttachment = Readonly<{
  id: string
  filename: string
  mimeType: string
  size: number
  /**
   * The upload with the bytes. Without one, the content is `text`, `file` or `picture`, or is generated from
   * the type and the size.
   */
  uploadId?: string
  /** The name of a file in `pictures/`. */
  picture?: string
  /** The name of a file in `files/`. */
  file?: string
  text?: string
  storageUrl?: string | undefined
  contentId?: string | undefined
  isInline?: boolean | undefined
}>

type SampleResponse = 'ACCEPTED' | 'TENTATIVE' | 'DECLINED'

export type SampleInvitation = Readonly<{
  uid: string
  summary: string
  startsAt: number
  endsAt: number
  location: string
  /**
   * The kind of message, by default "REQUEST". With "COUNTER" a guest proposes this time instead of the
   * present one.
   */
  method?: 'REQUEST' | 'CANCEL' | 'COUNTER' | 'REPLY'
  originalStartsAt?: number
  /** Whether the invitation is for one date of a weekly series. */
  isOccurrence?: boolean
  /** The original start of that date, before it was moved. */
  dateInSeries?: number
  /** The mailbox owner's answers to the whole meeting and to this date alone. */
  response?: SampleResponse | undefined
  occurrenceResponse?: SampleResponse | undefined
  /** The id of the private copy that the owner has added to the calendar. */
  copyEventId?: string
  /** The content of a delivered message's calendar file, in the form that the mail API sends. */
  record?: Readonly<
    Record<string, unknown> & {
      organizer: Readonly<{ email: string; name: string | null }> | null
      attendees: readonly Readonly<{ email: string; name: string | null; status: string }>[]
    }
  >
}>

export type SampleMessage = Readonly<{
  id: string
  threadId: string
  /** The Message-ID, with its angle brackets. */
  messageId: string
  /** The message that this one answers. */
  previous?: SampleMessage
  /**
   * The Message-IDs of the earlier messages, the oldest first. Delivered mail has these in place of
   * `previous`, because the mailbox may lack those messages.
   */
  references?: readonly string[]
  /** The labels of a Gmail message, or the one folder of any other. */
  folderIds: readonly string[]
  from: SampleContact
  to: readonly SampleContact[]
  cc: readonly SampleContact[]
  bcc?: readonly SampleContact[]
  /** The recipient of answers, if it is not the sender. */
  replyTo?: SampleContact
  subject: string
  /** The text with greeting and name. `bodyOf` turns it into the body. */
  paragraphs: readonly string[]
  /** The original body of a message that the user has written. */
  written?: Readonly<{ html: string | null; text: string }>
  /** Set for a draft that the user has saved. Use `draftIdOf` for its id. */
  draft?: Readonly<{ id: string | undefined; revision: string }>
  snippet: string
  /** Whether the message is a newsletter, a receipt or a notice, and not from a person. */
  isBulk: boolean
  language: Language
  /** The time in milliseconds since 1970, like all times here. */
  date: number
  unread: boolean
  starred: boolean
  /** The provider's category of the message. Empty when the provider has none. */
  category: string
  attachments: readonly SampleAttachment[]
  invitation?: SampleInvitation
}>

export type SampleFolder = Readonly<{
  id: string
  name: string
  /**
   * The common name of a system folder, such as "inbox". Null for folders and labels that the user has
   * created.
   */
  wellKnownName: string | null
  parentId: string | null
}>

export type SampleMailbox = Readonly<{
  accountId: string
  provider: 'gmail' | 'outlook' | 'imap'
  owner: SampleContact
  /** Set for a shared mailbox: the address of the user's own mailbox through which it is reached. */
  sharedThrough?: string | undefined
  folders: readonly SampleFolder[]
  /** All messages, the newest first. */
  messages: readonly SampleMessage[]
}>
