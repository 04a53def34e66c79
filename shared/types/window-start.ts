// What a window is told to show when it opens.

export type AttachmentPreviewInit = Readonly<{
  /** Whose message holds the attachments; in the composer, the sending account. */
  accountId: string
  /** The server's id of the message; may be empty for one that is still being written. */
  messageId: string
  attachments: readonly PreviewedAttachment[]
  /** The one that shows first. */
  initialIndex: number
}>

export type PreviewedAttachment = Readonly<{
  id: string
  filename: string
  mimeType: string
  /** In bytes; 0 when unknown. */
  size: number
  /** The stored copy to read in place of the provider's attachment. */
  storageUrl?: string | null
  /** The message that this entry belongs to, when it is another one. */
  messageId?: string | null
}>

export type EmailDetailInit = Readonly<{
  accountId: string
  emailId: string
  threadId: string | null
  /** The window closes when the message leaves this folder. */
  folderId: string | null
}>

/** Where a request to open a message in a window of its own may come from. */
export const EMAIL_DETAIL_WINDOW_OPEN_SOURCES = [
  'dblclick',
  'context_menu',
  'header_button',
  'shortcut',
] as const

/** Asks the mail screen to show a message. */
export type OpenEmailRequest = Readonly<{
  emailId: string
  accountId?: string
  folderId?: string
  folderIds?: readonly string[]
  /** The list keeps its search term. */
  keepListSearch?: boolean
}>

/** How a message begins. Subject and body are plain text. */
export type MailtoFill = Readonly<{
  /** Further recipients: bare addresses. */
  alsoTo?: readonly string[] | undefined
  cc?: readonly string[] | undefined
  subject?: string | undefined
  body?: string | undefined
  /** The mailbox that it leaves from, where that need not be the open one. */
  accountId?: string | undefined
}>

/** What a window that shows one message asks of the main window: to write, or to show the message in a folder. */
export type ComposeRequest =
  | Readonly<{
      kind: 'replyToEmail'
      mode: 'reply' | 'replyAll' | 'forward'
      emailId: string
      accountId: string
      /** A message of a group mailbox is found only there. */
      folderId?: string
    }>
  | (Readonly<{ kind: 'composeTo'; address: string }> & MailtoFill)
  | Readonly<{ kind: 'openEmail'; emailId: string; accountId: string; folderId: string }>

/** A command for the UI of the main window. */
export type InboxAction =
  | Readonly<{ kind: 'openSettings' }>
  | Readonly<{ kind: 'openBookingSettings'; tab?: 'cohost'; eventTypeId?: string }>
  /** Both may be empty. */
  | Readonly<{ kind: 'reconnectAccount'; email: string; platform: string }>
  | Readonly<{
      kind: 'openCalendarEvent'
      eventId: string
      calendarProvider?: string
      notificationType?: string
      occurredAt?: string
    }>
  | Readonly<{ kind: 'openEmail'; emailId: string; accountId?: string; folderId?: string }>
  | Readonly<{ kind: 'openInbox'; accountId?: string }>
  | Readonly<{ kind: 'openComposer' }>
  | ComposeRequest
