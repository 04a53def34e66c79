// A cached message, as all processes pass it around, with the records that it carries.

export type EmailAttachment = Readonly<{
  /** Empty while the id is known only to the provider's full answer. */
  id: string
  filename: string
  mimeType: string
  /** Size in bytes. */
  size: number
  contentId: string | null
  isInlineFromApi: boolean
  /** The post of a group conversation that has the file. */
  postId?: string | null
  downloadUrl?: string | null
  /** A signed address that expires after about an hour. */
  storageUrl?: string | null
  /**
   * Id of the file in the user's cloud drive. It outlives `storageUrl`, so an old draft can still be sent.
   */
  orvistoFileId?: string | null
  orvistoPath?: string | null
  /**
   * In a draft, the message from which the file comes: the only way to its bytes until a server has a copy.
   */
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

/** The meeting to which a message invites, or whose invitation it answers or cancels. */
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
  /** On a reply, the person who answered. */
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
    /** Counts as true when absent. */
    addToCalendar?: boolean | undefined
    /** A note for the organiser. */
    comment?: string | undefined
    scope?: InviteScope | undefined
  }>

/** Outcome of the user's answer to an invitation. */
export type InviteResponse = Readonly<{
  message: string
  /** False when the organiser has the answer, but the user's own calendar was not updated. */
  providerUpdated: boolean
  /** Another way that the answer took, such as "ics_email". */
  fallback?: string
  appliedScope?: InviteScope
  importAvailable?: true
  importTarget?: CalendarInviteImportTarget
}>

export type InviteImport =
  | Readonly<{ imported: true; eventId: string; importTarget: CalendarInviteImportTarget | null }>
  | Readonly<{ imported: false; reason: string }>

/** State of a message that waits on the server for its time. */
export type ScheduledMeta = Readonly<{
  status: string | null
  hasError: boolean
  needsReauth: boolean
  errorReason: string | null
}>

/**
 * A cached message. An optional field that is absent says nothing: a write then keeps what is stored. Null
 * clears the stored value, except for the two categories and `hasAttachments`, which only a real value
 * replaces.
 */
export type EmailRow = Readonly<{
  id: string
  accountId: string
  accountEmail?: string | null
  /** The folder from which the row was read or into which it is written. Empty when none is known. */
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
  /** As in a header: a bare address, or a name and the address in angle brackets. */
  from: string | null
  to?: readonly string[] | null
  cc?: readonly string[] | null
  bcc?: readonly string[] | null
  replyTo?: readonly string[] | string | null
  senderPhotoUrl?: string | null
  /** ISO text. */
  date: string
  /** Place in a folder's list, in epoch milliseconds. A conversation that woke from snooze sorts by it. */
  listSortTs?: number
  unread: boolean
  /** Set when the source of the unread flag is unreliable: a known message keeps its cached one. */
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
  /** Set when the message offers a way to unsubscribe. */
  unsubscribe?: true
  /** Only for a message that waits on the server for its time. */
  scheduledMeta?: ScheduledMeta
  calendarInvitation?: CalendarInvitation | null
  /** The invitation's iCalendar text. */
  calendarData?: string
  /**
   * Set on the copy that this device writes right after it sent the message over SMTP, until the provider's
   * own copy arrives.
   */
  localSmtpSent?: boolean
  /** Set when the relay gave that message another Message-ID, which nobody knows yet. */
  localSmtpSentIdProvisional?: boolean
  /** A hint for the write, never stored: this account's relay rewrites Message-IDs. */
  imapRelayRewritesId?: boolean
  cachedAt?: string | null
  expiresAt?: string | null
}>

/** A folder of a list, with the category that the list shows of it. */
export type FolderPair = Readonly<{
  accountId: string
  folderId: string
  categoryRaw?: string | null
  /** Whether the category is one of those that join all providers. */
  categoryUnified?: boolean
  /** The provider's own names for the category. Only the first two are used. */
  categoryFallbackRaws?: readonly string[] | null
}>

/** A place in a list. Lists sort by time in epoch milliseconds, newest first, then by id. */
export type WindowCursor = Readonly<{ ts: number; id: string }>

/** The rows of a window over a list, newest first. */
export type ListWindowResult = Readonly<{
  emails: readonly EmailRow[]
  /** Keyed by thread id. */
  threads: Readonly<Record<string, ThreadMetadata>>
  /** Whether there are more rows than the limit. */
  truncated: boolean
  /**
   * Whether there is older mail in the cache or on a server. Null after "up", and when nothing could be
   * read.
   */
  hasMoreBelow: boolean | null
  /** Set when older mail of some account is missing between these rows until it is loaded. */
  hasGap?: boolean
  /** Those of the request's `selectedIds` that the list still shows, in these rows or elsewhere. */
  selectedIds?: readonly string[]
  /** Only for the scrollbar: it can be off by the rows that waiting changes hide. */
  geometry: Readonly<{ total: number; aboveTop: number }>
}>

/** What a row of a list shows of its whole conversation. */
export type ThreadMetadata = Readonly<{
  threadId: string
  accountId: string
  messageCount: number
  unreadCount: number
  hasDraft: boolean
  hasAttachments?: boolean
  /** Whether the user has answered in the conversation. */
  hasReplied?: boolean
  /** How many of the messages are cached. */
  localMessageCount?: number
  lastMessageDate?: string | null
  /** In the server's own form. */
  participants?: unknown
}>

/** A message that the user has opened, with its conversation if that was read too. */
export type EmailOpenResponse = Readonly<{
  email: EmailRow
  /** Whether the conversation has more than one message. */
  isThread: boolean
  threadMessages: readonly EmailRow[] | null
  threadMetadata: Pick<
    ThreadMetadata,
    'threadId' | 'accountId' | 'messageCount' | 'unreadCount' | 'hasDraft'
  > | null
  /** Set when these are all messages of the conversation, so that other cached ones may be dropped. */
  authoritativeRawMembership: boolean
}>

/** An address from a provider's address book. */
export type ContactSuggestion = Readonly<{
  email: string
  displayName: string
  photoUrl: string | null
  platform: string | null
}>
