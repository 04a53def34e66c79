// A search of the mail that this device has stored.

/** Every one that is set narrows the result. */
export type MailSearchFilters = Readonly<{
  hasAttachment?: boolean
  unread?: boolean
  platform?: string
  /** Sent from any address of the user's mailboxes. */
  fromMe?: boolean
  /** Sender or recipient. */
  participant?: string
  /** Epoch milliseconds. */
  sinceMs?: number
}>

export type MailSearch = Readonly<{
  /** Finds nothing when it is blank, unless a participant is asked for: then it lists that person's mail. */
  query: string
  /** 1 to 1,000; 100 when absent. */
  limit?: number
  /** ISO time. Mail of this very time comes too, so that the next page misses none. */
  beforeDate?: string
  filters?: MailSearchFilters
}>

/** What is judged of a stored message. */
export type CorpusRow = Readonly<{
  id: string
  accountId: string | null
  threadId: string | null
  conversationId: string | null
  subject: string
  from: string
  snippet: string
  date: string
  unread: boolean
  isDraft: boolean
  hasAttachments: boolean
  senderPhotoUrl: string | null
}>
