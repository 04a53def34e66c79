// Requests of a window to change mail, and their results.

/** The button, key or menu with which the user has acted. */
type Sourced = Readonly<{ source?: string | undefined }>

export type MessageRef = Readonly<{ emailId: string; accountId: string }>

/** A failure that comes after the user has closed the window in which the message, or its file, was open. */
export type LateFailure = Readonly<{
  logKey:
    | 'agent.qev.downloadFailed'
    | 'mail.invite.responseFailed'
    | 'mail.invite.importFailed'
    | 'mail.preview.openExternalFailed'
    | 'mail.toast.unsubscribeFailed'
  subject: string
}>

export type MessageChange = MessageRef & Sourced

/**
 * The folder that a message leaves. Deleting from the trash is final, and the well-known name identifies the
 * trash.
 */
export type SourceFolder = Readonly<{
  folderId?: string | null | undefined
  folderWellKnownName?: string | null | undefined
}>

export type MessageRemoval = MessageChange & SourceFolder

export type ThreadChange = Sourced &
  Readonly<{
    accountId: string
    threadId: string
    sourceFolderId: string
    platform?: string | null | undefined
  }>

export type BatchChange = Sourced & Readonly<{ items: readonly (MessageRef & SourceFolder)[] }>

export type TargetFolder = Readonly<{ targetFolderId: string }>

/** Undoes an earlier move. What the user has deleted, snoozed or filed elsewhere since stays where it is. */
export type UndoneMove = Readonly<{ isUndo?: boolean }>

/** The user's label on a Gmail message in the inbox. Every move removes it, also one into the inbox. */
export type InboxLabel = Readonly<{ inboxLabelId?: string | undefined }>

/** Undoes a spam or phishing report. The message returns to the folder in which it was reported. */
export type UndoneReport = Readonly<{ restoreFolderId?: string | undefined }>

/** A to-do that is completed with the change. */
export type EndingTodo = Readonly<{ todoId?: string }>

/** The changes that an undo can name. */
export type RemovalReceipt = Readonly<{ opIds: readonly string[] }>

export type BatchFailure = Readonly<{
  emailId: string
  errorCode?: string | undefined
  /** Whether the same request can succeed later. */
  retryable?: boolean | undefined
  recommendedClientAction?: string | undefined
  retryAfterSeconds?: number | undefined
  message?: string | undefined
}>

/** Outcome of a change of several messages. A queued change counts as a success. */
export type BatchOutcome = Readonly<{ success: readonly string[]; failed: readonly BatchFailure[] }>

export type RemovalOutcome = BatchOutcome & RemovalReceipt

export type NewFolder = Readonly<{
  accountId: string
  folderName: string
  /** Absent or null for the top level. */
  parentFolderId?: string | null | undefined
}>
