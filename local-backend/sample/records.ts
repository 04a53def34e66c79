import type { Language } from './languages/language.ts'

export type SampleContact = Readonly<{ name: string; address: string }>

export type SampleAttachment = Readonly<{
  id: string
  filename: string
  mimeType: string
  size: number
  /** Where its bytes lie. Without one they are `text`, `file` or `picture`, or are made from the type and the size. */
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
  /** "REQUEST" when absent. With "COUNTER" a guest proposes this time in place of the one that holds. */
  method?: 'REQUEST' | 'CANCEL' | 'COUNTER' | 'REPLY'
  originalStartsAt?: number
  /** One date of a weekly series. */
  isOccurrence?: boolean
  /** When that date would be if it had not been moved. */
  dateInSeries?: number
  /** What the owner of the mailbox has answered: to all of it, and to this date alone. */
  response?: SampleResponse | undefined
  occurrenceResponse?: SampleResponse | undefined
  /** Of the private copy that the owner has put into the calendar. */
  copyEventId?: string
  /** What the calendar file of a delivered message says, as the mail API sends it. */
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
  /** The message of the thread that this one answers. */
  previous?: SampleMessage
  /** In place of `previous` for delivered mail, whose ancestors this mailbox may lack: their Message-IDs, oldest first. */
  references?: readonly string[]
  /** Gmail labels; elsewhere always one folder. */
  folderIds: readonly string[]
  from: SampleContact
  to: readonly SampleContact[]
  cc: readonly SampleContact[]
  bcc?: readonly SampleContact[]
  /** Who gets the answers, when not the sender. */
  replyTo?: SampleContact
  subject: string
  /** What was written, greeting and name included; `bodyOf` makes the body of it. */
  paragraphs: readonly string[]
  /** The body of a message that the user has written, as it came. */
  written?: Readonly<{ html: string | null; text: string }>
  /** Of a draft that the user has saved. `draftIdOf` tells its id. */
  draft?: Readonly<{ id: string | undefined; revision: string }>
  snippet: string
  /** A newsletter, a receipt or a notice: not written by a person to this one. */
  isBulk: boolean
  language: Language
  /** Milliseconds since 1970, as all times here. */
  date: number
  unread: boolean
  starred: boolean
  /** The tab into which the provider sorted it; empty where there are none. */
  category: string
  attachments: readonly SampleAttachment[]
  invitation?: SampleInvitation
}>

export type SampleFolder = Readonly<{
  id: string
  name: string
  /** Null for folders and labels that the user made. */
  wellKnownName: string | null
  parentId: string | null
}>

export type SampleMailbox = Readonly<{
  accountId: string
  provider: 'gmail' | 'outlook' | 'imap'
  owner: SampleContact
  /** Of a shared mailbox: the address of the mailbox through whose sign-in the user reaches it. */
  sharedThrough?: string | undefined
  folders: readonly SampleFolder[]
  /** Newest first. */
  messages: readonly SampleMessage[]
}>
