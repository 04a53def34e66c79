/** Every change of mail that can wait in the queue. */
export type OpType =
  | 'mark-read'
  | 'star'
  | 'draft-upsert'
  | 'archive'
  | 'delete-soft'
  | 'delete-permanent'
  | 'move'
  | 'mark-spam'
  | 'not-spam'
  | 'report-phishing'
  | 'thread-move'
  | 'thread-archive'
  | 'thread-trash'
  | 'send'
  | 'delete-server-draft'
  | 'mark-folder-read'

/** A confirmed change still lies over the cached mail for a while: an answer that the server gave earlier may arrive late. */
export type OpStatus = 'queued' | 'running' | 'confirmed' | 'dead'

/** The whole message as the composer hands it over. The only copy of its content while it waits. */
type ComposeData = Readonly<Record<string, unknown>>

/** Undoes an earlier removal: the folder into which the message goes back, and shows at once. */
type PutBack = Readonly<{
  restoreFolderId?: string
  /** The removal may never have reached the server. */
  originUncertain?: true
}>

type Removal = Readonly<{
  /** Taken from another folder of a mailbox with labels, the message was in the inbox too. */
  wasInInbox?: boolean
  /** The real folder of a message that was removed in a view of several. */
  physicalSourceFolder?: string
}>

type ThreadRemoval = PutBack &
  Readonly<{
    threadId: string
    platform?: string
    undoMemberIds?: readonly string[]
    undoMembers?: readonly Readonly<{ id: string; wasInInbox: boolean }>[]
    undoThreadInInbox?: boolean
  }>

/** What each kind of change wants. */
export type OpApply = Readonly<{
  'mark-read': Readonly<{ isRead: boolean }>
  star: Readonly<{ isStarred: boolean }>
  'draft-upsert': Readonly<{ composeData: ComposeData }>
  send: Readonly<{ composeData: ComposeData }>
  archive: Removal & PutBack
  'delete-soft': Removal & Readonly<{ folderWellKnownName: string | null }>
  'delete-permanent': Readonly<{ folderWellKnownName: string | null }>
  move: PutBack & Readonly<{ targetFolderId: string }>
  'mark-spam': Readonly<Record<never, never>>
  'not-spam': PutBack
  'report-phishing': Readonly<Record<never, never>>
  'thread-move': PutBack & Readonly<{ threadId: string; targetFolderId: string; platform?: string }>
  'thread-archive': ThreadRemoval
  'thread-trash': ThreadRemoval
  'delete-server-draft': Readonly<{ draftId: string | null }>
  'mark-folder-read': Readonly<{
    folderId: string
    /** The newest message that counts as read, in epoch milliseconds. */
    watermarkDateTs: number
    clickedAt: number
    scope?: string
  }>
}>

export type OpPayload<Type extends OpType = OpType> = Readonly<{
  apply: OpApply[Type]
  sourceFolder?: string
  accountEmail?: string
  /** The server has not yet given this draft its final identity. */
  provisional?: true
  /** The id of the removal that this change takes back. */
  undoOf?: string
  /** Waits until the earlier steps of the same undo are done. */
  undoAfter?: true
  silentSuccess?: true
  /** An earlier attempt may have reached the server. */
  maybeApplied?: true
  /** Taken back while it was on its way: it no longer hides anything. */
  retired?: true
  destinationFolderId?: string
}>

/** A change as it waits in the database. */
export type QueuedOp = Readonly<{
  id: string
  emailId: string | null
  accountId: string
  opType: OpType
  /** An `OpPayload` as stored. */
  payloadJson: string
  status: OpStatus
  attemptCount: number
  lastError: string | null
  lastErrorCode: string | null
  /** Epoch milliseconds, as all times here. */
  createdAt: number
  nextRetryAt: number | null
}>

/** The changes that move unread counts: their success is held against the counts that the server still reports. */
export const UNREAD_DEBT_OP_TYPES: ReadonlySet<OpType> = new Set([
  'mark-read',
  'archive',
  'delete-soft',
  'delete-permanent',
  'move',
  'mark-spam',
  'not-spam',
  'report-phishing',
  'thread-move',
  'thread-archive',
  'thread-trash',
])
