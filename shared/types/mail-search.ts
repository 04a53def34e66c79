// A search of the mail that this device has stored.

/** Filters of a search. Each one that is set narrows the result. */
export type MailSearchFilters = Readonly<{
  hasAttachment?: boolean
  unread?: boolean
  platform?: string
  /** Only mail sent from one of the user's own addresses. */
  fromMe?: boolean
  /** Address of a sender or recipient. */
  participant?: string
  /** Epoch milliseconds. */
  sinceMs?: number
}>

export type MailSearch = Readonly<{
  /** A blank query finds nothing, unless a participant is given: then it lists that person's mail. */
  query: string
  /** From 1 to 1,000; 100 when absent. */
  limit?: number
  /** ISO time. Mail of exactly this time comes too, so that the next page misses none. */
  beforeDate?: string
  filters?: MailSearchFilters
}>

/** The fields of a stored message by which the assistant judges it. */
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
