// Every kind of change that can wait in the queue, and what each wants. Whatever treats several kinds alike asks here.

import type { FolderKey } from '../mail/folders.ts'
import type { ComposeEmailData, UnsavedVersions } from './compose.ts'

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
    /** At Gmail: what lay neither in the folder nor in the inbox. An undo brings the whole conversation to the inbox. */
    undoOthers?: readonly Readonly<{ id: string; place?: 'trash' | 'spam' }>[]
  }>

/** What each kind of change wants. */
export type OpApply = Readonly<{
  'mark-read': Readonly<{ isRead: boolean }>
  star: Readonly<{ isStarred: boolean }>
  /** While these two wait, they hold the only copy of the message. */
  'draft-upsert': Readonly<{
    composeData: ComposeEmailData
    /** The save of a message that was taken back. Its draft gets the words only afterwards. */
    isTakenBack?: true
  }>
  send: Readonly<{ composeData: ComposeEmailData; unsaved?: UnsavedVersions | null }>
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
  'delete-server-draft': Readonly<{ draftId: string | null; unsaved?: UnsavedVersions | null }>
  'mark-folder-read': Readonly<{
    folderId: string
    /** The newest message that counts as read, in epoch milliseconds. */
    watermarkDateTs: number
    clickedAt: number
    scope?: string
  }>
}>

export type OpType = keyof OpApply

export type OpKind = Readonly<{
  /** What it sets on a message. Of the waiting changes that set the same there, only the newest counts. */
  sets?: 'read' | 'star' | 'draft' | 'folder'
  /** Only for the change of a whole conversation: that of one of its messages. */
  ofMessage?: OpType
  /** Where it takes the mail. The user has chosen the folder of a move. */
  target?: FolderKey | 'chosen'
  /** Can be undone by its id. */
  canUndo?: true
  /** The message is nowhere afterwards. */
  isFinal?: true
  /** Concerns a text that the user writes, and not received mail. */
  isOfText?: true
  /** The mail API takes several at once. */
  isBatched?: true
  /** Its name in usage events. */
  reportedAs?: string
}>

export const OP_KINDS: Readonly<Record<OpType, OpKind>> = {
  'mark-read': { sets: 'read', isBatched: true, reportedAs: 'mark_read' },
  star: { sets: 'star', isBatched: true, reportedAs: 'star' },
  'draft-upsert': { sets: 'draft', isOfText: true },
  archive: { sets: 'folder', target: 'archive', canUndo: true, isBatched: true, reportedAs: 'archive' },
  'delete-soft': { sets: 'folder', target: 'trash', canUndo: true, isBatched: true, reportedAs: 'delete' },
  'delete-permanent': { sets: 'folder', isFinal: true, reportedAs: 'delete_permanent' },
  move: { sets: 'folder', target: 'chosen', isBatched: true, reportedAs: 'move' },
  'mark-spam': { sets: 'folder', target: 'spam', reportedAs: 'mark_spam' },
  'not-spam': { sets: 'folder', target: 'inbox', reportedAs: 'not_spam' },
  // Outlook takes it to the trash.
  'report-phishing': { sets: 'folder', target: 'spam', reportedAs: 'report_phishing' },
  'thread-move': { ofMessage: 'move', target: 'chosen', reportedAs: 'thread_move' },
  'thread-archive': { ofMessage: 'archive', target: 'archive', canUndo: true, reportedAs: 'thread_archive' },
  'thread-trash': { ofMessage: 'delete-soft', target: 'trash', canUndo: true, reportedAs: 'thread_trash' },
  send: { isOfText: true },
  'delete-server-draft': { isOfText: true, isFinal: true },
  'mark-folder-read': {},
}

/** The removals that the user can take back, and the text that offers to. */
export const REMOVAL_TOASTS = { archive: 'mail.toast.archived', delete: 'mail.toast.deleted' } as const

export type RemovalKind = keyof typeof REMOVAL_TOASTS

/** In the order of the table. */
export const listOpTypes = (condition: (kind: OpKind) => boolean): readonly OpType[] =>
  (Object.keys(OP_KINDS) as readonly OpType[]).filter(opType => condition(OP_KINDS[opType]))

/** Whether it takes mail out of its folder: one message, or a conversation. */
export const movesMail = ({ sets, ofMessage }: OpKind): boolean =>
  sets === 'folder' || ofMessage !== undefined

/** The changes that move unread counts: their success is held against the counts that the server still reports. */
export const UNREAD_DEBT_OP_TYPES: ReadonlySet<OpType> = new Set(
  listOpTypes(kind => kind.sets === 'read' || movesMail(kind)),
)

/**
 * Which waiting changes of the same message a new one replaces. Changes that name no message stay side by side: folded, the
 * reads of two folders would become one.
 */
export const MERGE_GROUPS = Object.fromEntries(
  Object.entries(OP_KINDS).map(([opType, { sets }]) => [
    opType,
    listOpTypes(kind => sets !== undefined && kind.sets === sets),
  ]),
) as Readonly<Record<OpType, readonly OpType[]>>
