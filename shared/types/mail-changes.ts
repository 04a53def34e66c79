// What a window asks for when the user changes mail, and what it is answered.

/** Where the user has acted: a button, a key, a menu. */
type Sourced = Readonly<{ source?: string | undefined }>

export type MessageRef = Readonly<{ emailId: string; accountId: string }>

/** The message, or its file, was open in a window of its own, which its user has closed since. */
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

/** The folder that a message leaves. A deletion from the trash is for good, and the well-known name tells it. */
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

/** Takes an earlier move back. What the user has deleted, snoozed or filed elsewhere since stays where it is. */
export type UndoneMove = Readonly<{ isUndo?: boolean }>

/** The user's label that a Gmail message has in the inbox. Every move takes it off, also one into the inbox. */
export type InboxLabel = Readonly<{ inboxLabelId?: string | undefined }>

/** Takes a spam or phishing report back. The message returns to the folder in which it was reported. */
export type UndoneReport = Readonly<{ restoreFolderId?: string | undefined }>

/** A to-do that is done with the change. */
export type EndingTodo = Readonly<{ todoId?: string }>

/** The operations that an undo can name. */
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

/** A change that has been queued counts as a success. */
export type BatchOutcome = Readonly<{ success: readonly string[]; failed: readonly BatchFailure[] }>

export type RemovalOutcome = BatchOutcome & RemovalReceipt

export type NewFolder = Readonly<{
  accountId: string
  folderName: string
  /** Absent or null for the top level. */
  parentFolderId?: string | null | undefined
}>
