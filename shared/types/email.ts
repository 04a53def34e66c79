// One cached message, as every process passes it around, with the records that it carries.

export type EmailAttachment = Readonly<{
  /** Empty while only the provider's full answer can tell it. */
  id: string
  filename: string
  mimeType: string
  /** Bytes. */
  size: number
  contentId: string | null
  isInlineFromApi: boolean
  /** The post of a group conversation that holds the file. */
  postId?: string | null
  downloadUrl?: string | null
  /** A signed address that expires after about an hour. */
  storageUrl?: string | null
  /** Where the file lies in the user's cloud drive. Outlives `storageUrl`, so an old draft can still be sent. */
  orvistoFileId?: string | null
  orvistoPath?: string | null
  /** In a draft, for a file of another message: the only way to its bytes until a server holds a copy. */
  originMessageId?: string | null
  originAttachmentId?: string | null
  originRfcMessageId?: string | null
  originGroupId?: string | null
  originGroupConversationId?: string | null
  originGroupPostId?: string | null
}>

export type AttendeeStatus = 'NEEDS-ACTION' | 'ACCEPTED' | 'DECLINED' | 'TENTATIVE'

export type InvitationMethod =
  'PUBLISH' | 'REQUEST' | 'REPLY' | 'ADD' | 'CANCEL' | 'REFRESH' | 'COUNTER' | 'DECLINECOUNTER'

export type InvitationRecurrence = 'none' | 'daily' | 'weekly' | 'monthly' | 'yearly' | 'custom'

export type CalendarAttendee = Readonly<{
  email: string
  name: string | null
  status: AttendeeStatus
  isOrganizer: boolean
  isOptional: boolean
}>

/** The meeting that a message invites to, answers or cancels. */
export type CalendarInvitation = Readonly<{
  uid: string
  method: InvitationMethod
  summary: string
  startTime: string
  endTime: string
  timezone: string
  isAllDay: boolean
  location: string | null
  conferenceUrl: string | null
  organizer: CalendarAttendee | null
  attendees: readonly CalendarAttendee[]
  description: string | null
  descriptionHtml: string | null
  recurrence: InvitationRecurrence
  recurrenceRule: string | null
  sequence: number
  status: string
  /** The user's own answer to the whole series, and to this one occurrence. */
  userResponseStatus: AttendeeStatus | null
  occurrenceResponseStatus: AttendeeStatus | null
  calendarCopyAdded?: true
  eventId: string | null
  /** Who answered, on a reply. */
  responder: CalendarAttendee | null
  originalStartTime: string | null
  originalEndTime: string | null
}>

/** The calendar into which an invitation can be copied. */
export type CalendarInviteImportTarget = Readonly<{
  platform: 'google' | 'caldav'
  accountEmail: string
  label: string
  calendarId?: string
}>

/** Whether an answer is for one occurrence or for the whole series. */
export type InviteScope = 'single' | 'all'

export type InviteTarget = Readonly<{ accountId: string; emailId: string; platform: string }>

export type InviteAnswer = InviteTarget &
  Readonly<{
    response: AttendeeStatus
    /** True when absent. */
    addToCalendar?: boolean | undefined
    /** For the organizer. */
    comment?: string | undefined
    scope?: InviteScope | undefined
  }>

/** What became of the user's answer to an invitation. */
export type InviteResponse = Readonly<{
  message: string
  /** False: the organizer has the answer, but the user's own calendar was not written. */
  providerUpdated: boolean
  /** The way that the answer took instead, such as "ics_email". */
  fallback?: string
  appliedScope?: InviteScope
  importAvailable?: true
  importTarget?: CalendarInviteImportTarget
}>

export type InviteImport =
  | Readonly<{ imported: true; eventId: string; importTarget: CalendarInviteImportTarget | null }>
  | Readonly<{ imported: false; reason: string }>

/** How a message that waits on the server for its time is doing. */
export type ScheduledMeta = Readonly<{
  status: string | null
  hasError: boolean
  needsReauth: boolean
  errorReason: string | null
}>

/**
 * An optional field that is absent says nothing: a write then keeps what is stored. Null clears the stored value,
 * except for the two categories and `hasAttachments`, which only a real value replaces.
 */
export type EmailRow = Readonly<{
  id: string
  accountId: string
  accountEmail?: string | null
  /** The folder that the row was read from or is written into; empty when none is known. */
  folderId: string
  folderName?: string
  /** Every folder that holds the message, when the read asked for them. */
  folders?: readonly string[]
  threadId: string | null
  conversationId?: string | null
  /** The group mailbox of a group conversation. */
  groupId?: string | null
  subject: string
  snippet: string
  /** Header form: a bare address, or a name and the address in angle brackets. */
  from: string | null
  to?: readonly string[] | null
  cc?: readonly string[] | null
  bcc?: readonly string[] | null
  replyTo?: readonly string[] | string | null
  senderPhotoUrl?: string | null
  /** ISO text. */
  date: string
  /** The place in a folder's list, in epoch milliseconds; a conversation that woke from snooze sorts by it. */
  listSortTs?: number
  unread: boolean
  /** The unread flag came without authority: the cached one of a known message stays. */
  unreadUntrusted?: true
  /** Shown as read because the whole folder is being marked read. */
  folderReadMasked?: boolean
  isStarred: boolean
  isDraft: boolean
  hasAttachments?: boolean
  attachments?: readonly EmailAttachment[]
  labelIds?: readonly string[]
  labels?: readonly string[]
  platform?: string | null
  draftId?: string | null
  draftState?: 'editing' | 'sending' | 'send_failed' | 'discarded' | null
  sendingSince?: string | null
  /** The Message-ID header, with or without its angle brackets. */
  messageId?: string | null
  replyToMessageId?: string | null
  inReplyTo?: string | null
  references?: readonly string[] | null
  providerCategory?: string | null
  unifiedCategory?: string | null
  hasFullBody?: boolean
  htmlBody?: string | null
  textBody?: string | null
  /** The sender offers a way off its list. */
  unsubscribe?: true
  /** Only of a message that waits on the server for its time. */
  scheduledMeta?: ScheduledMeta
  calendarInvitation?: CalendarInvitation | null
  /** The invitation's iCalendar text. */
  calendarData?: string
  /** Written by this device right after it sent the message over SMTP, until the provider's own copy arrives. */
  localSmtpSent?: boolean
  /** The relay gave that message another Message-ID, which nobody knows yet. */
  localSmtpSentIdProvisional?: boolean
  /** A hint for the write, never stored: this account's relay rewrites Message-IDs. */
  imapRelayRewritesId?: boolean
  cachedAt?: string | null
  expiresAt?: string | null
}>

/** One folder of a list, with the category that the list shows of it. */
export type FolderPair = Readonly<{
  accountId: string
  folderId: string
  categoryRaw?: string | null
  /** The category is one of those that join all providers. */
  categoryUnified?: boolean
  /** The provider's own names for it. The first two count. */
  categoryFallbackRaws?: readonly string[] | null
}>

/** A place in a list: its time in epoch milliseconds, newest first, and within one of them by id. */
export type WindowCursor = Readonly<{ ts: number; id: string }>

/** The rows of a window over a list, newest first. */
export type ListWindowResult = Readonly<{
  emails: readonly EmailRow[]
  /** By thread id. */
  threads: Readonly<Record<string, ThreadMetadata>>
  /** The span holds more rows than the limit. */
  truncated: boolean
  /** In the cache or on a server. Null after "up", and when nothing could be read. */
  hasMoreBelow: boolean | null
  /** Older mail of some account is missing between these rows, until it is loaded. */
  hasGap?: boolean
  /** Those of the request that the list still shows, in these rows or elsewhere. */
  selectedIds?: readonly string[]
  /** For the scrollbar only: it can be off by the rows that waiting changes hide. */
  geometry: Readonly<{ total: number; aboveTop: number }>
}>

/** What a row of a list tells of its whole conversation. */
export type ThreadMetadata = Readonly<{
  threadId: string
  accountId: string
  messageCount: number
  unreadCount: number
  hasDraft: boolean
  hasAttachments?: boolean
  /** The user has answered in it. */
  hasReplied?: boolean
  /** How many of the messages the cache has. */
  localMessageCount?: number
  lastMessageDate?: string | null
  /** As the server sends them. */
  participants?: unknown
}>

/** A message that the user has opened, with its conversation where that was read too. */
export type EmailOpenResponse = Readonly<{
  email: EmailRow
  /** Its conversation has more than one member. */
  isThread: boolean
  threadMessages: readonly EmailRow[] | null
  threadMetadata: Pick<
    ThreadMetadata,
    'threadId' | 'accountId' | 'messageCount' | 'unreadCount' | 'hasDraft'
  > | null
  /** These are all members, so cached ones that are missing here may be dropped. */
  authoritativeRawMembership: boolean
}>

/** One address from the address book of a provider. */
export type ContactSuggestion = Readonly<{
  email: string
  displayName: string
  photoUrl: string | null
  platform: string | null
}>
