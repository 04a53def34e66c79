// What a window shows when it opens.

export type AttachmentPreviewInit = Readonly<{
  /** Account of the message with the attachments. In the composer, the sending account. */
  accountId: string
  /** The server's id of the message. Can be empty for one that is still being written. */
  messageId: string
  attachments: readonly PreviewedAttachment[]
  /** The attachment that shows first. */
  initialIndex: number
}>

export type PreviewedAttachment = Readonly<{
  id: string
  filename: string
  mimeType: string
  /** Size in bytes; 0 when unknown. */
  size: number
  /** Address of a stored copy, to read instead of the provider's attachment. */
  storageUrl?: string | null
  /** The message to which this attachment belongs, when it is another one. */
  messageId?: string | null
}>

export type EmailDetailInit = Readonly<{
  accountId: string
  emailId: string
  threadId: string | null
  /** The window closes when the message leaves this folder. */
  folderId: string | null
}>

/** The ways in which the user can open a message in a window of its own. */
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
  /** Whether the list keeps its search term. */
  keepListSearch?: boolean
}>

/** The start of a new message. Subject and body are plain text. */
export type MailtoFill = Readonly<{
  /** Further recipients, as bare addresses. */
  alsoTo?: readonly string[] | undefined
  cc?: readonly string[] | undefined
  subject?: string | undefined
  body?: string | undefined
  /** The sending account, when it need not be the open one. */
  accountId?: string | undefined
}>

/**
 * A request of a window that shows one message to the main window: to write, or to show the message in a
 * folder.
 */
export type ComposeRequest =
  | Readonly<{
      kind: 'replyToEmail'
      mode: 'reply' | 'replyAll' | 'forward'
      emailId: string
      accountId: string
      /** Folder of the message. One of a group mailbox is found only there. */
      folderId?: string
    }>
  | (Readonly<{ kind: 'composeTo'; address: string }> & MailtoFill)
  | Readonly<{ kind: 'openEmail'; emailId: string; accountId: string; folderId: string }>

/** A command for the UI of the main window. */
export type InboxAction =
  | Readonly<{ kind: 'openSettings' }>
  | Readonly<{ kind: 'openBookingSettings'; tab?: 'cohost'; eventTypeId?: string }>
  /** Asks the user to sign in to an account again. Both fields can be empty. */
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
