// Every kind of change that can wait in the queue, with its data and its properties. Code that treats
// several kinds alike looks them up here.

import type { FolderKey } from '../mail/folders.ts'
import type { ComposeEmailData, UnansweredDraft, UnsavedVersions } from './compose.ts'

/** Set on the undo of an earlier removal: the folder to which the message returns. It shows there at once. */
type PutBack = Readonly<{
  restoreFolderId?: string
  /** Set when the removal may never have reached the server. */
  originUncertain?: true
}>

type Removal = Readonly<{
  /**
   * Whether the message was in the inbox too when it was removed from another folder. Only for accounts with
   * labels.
   */
  wasInInbox?: boolean
  /** The real folder of a message that was removed in a view of several folders. */
  physicalSourceFolder?: string
}>

type ThreadRemoval = PutBack &
  Readonly<{
    threadId: string
    platform?: string
    undoMemberIds?: readonly string[]
    undoMembers?: readonly Readonly<{ id: string; wasInInbox: boolean }>[]
    undoThreadInInbox?: boolean
    /**
     * At Gmail, messages that were neither in the folder nor in the inbox. An undo brings the whole
     * conversation to the inbox.
     */
    undoOthers?: readonly Readonly<{ id: string; place?: 'trash' | 'spam' }>[]
  }>

/** The data of each kind of change. */
export type OpApply = Readonly<{
  'mark-read': Readonly<{ isRead: boolean }>
  star: Readonly<{ isStarred: boolean }>
  /** A waiting `draft-upsert` or `send` has the only copy of the message. */
  'draft-upsert': Readonly<{
    composeData: ComposeEmailData
    /** Set when the draft on this device gets the text only later: after an upload, or after the undo of a send. */
    isAheadOfDraft?: true
    /** Earlier texts of the draft that may have reached the server. Kept until the server has given the draft an id. */
    unanswered?: readonly UnansweredDraft[]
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
    /** Date of the newest message that counts as read, in epoch milliseconds. */
    watermarkDateTs: number
    clickedAt: number
    scope?: string
  }>
}>

export type OpType = keyof OpApply

export type OpKind = Readonly<{
  /**
   * The property of a message that it sets. Of several waiting changes that set the same one, only the
   * newest counts.
   */
  sets?: 'read' | 'star' | 'draft' | 'folder'
  /** For a change of a whole conversation, the same change of a single message. */
  ofMessage?: OpType
  /** The folder to which it moves mail. "chosen" is one that the user has picked. */
  target?: FolderKey | 'chosen'
  /** Whether the change can be undone by its id. */
  canUndo?: true
  /** Whether the message is gone for good afterwards. */
  isFinal?: true
  /** Whether it concerns a text that the user writes, not received mail. */
  isOfText?: true
  /** Whether the mail API takes several of them at once. */
  isBatched?: true
  /** Name in usage events. */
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
  // Outlook moves it to the trash instead.
  'report-phishing': { sets: 'folder', target: 'spam', reportedAs: 'report_phishing' },
  'thread-move': { ofMessage: 'move', target: 'chosen', reportedAs: 'thread_move' },
  'thread-archive': { ofMessage: 'archive', target: 'archive', canUndo: true, reportedAs: 'thread_archive' },
  'thread-trash': { ofMessage: 'delete-soft', target: 'trash', canUndo: true, reportedAs: 'thread_trash' },
  send: { isOfText: true },
  'delete-server-draft': { isOfText: true, isFinal: true },
  'mark-folder-read': {},
}

/** The removals that the user can undo, and the message of the toast that offers it. */
export const REMOVAL_TOASTS = { archive: 'mail.toast.archived', delete: 'mail.toast.deleted' } as const

export type RemovalKind = keyof typeof REMOVAL_TOASTS

/** Lists the kinds of changes that meet a condition, in the order of the table. */
export const listOpTypes = (condition: (kind: OpKind) => boolean): readonly OpType[] =>
  (Object.keys(OP_KINDS) as readonly OpType[]).filter(opType => condition(OP_KINDS[opType]))

/** Whether the change takes a message or a conversation out of its folder. */
export const movesMail = ({ sets, ofMessage }: OpKind): boolean =>
  sets === 'folder' || ofMessage !== undefined

/**
 * The changes that affect unread counts. Their success is compared with the counts that the server still
 * reports.
 */
export const UNREAD_DEBT_OP_TYPES: ReadonlySet<OpType> = new Set(
  listOpTypes(kind => kind.sets === 'read' || movesMail(kind)),
)

/**
 * For each kind, the waiting changes of the same message that a new one replaces. Changes that name no
 * message stay side by side: merged, the reads of two folders would become one.
 */
export const MERGE_GROUPS = Object.fromEntries(
  Object.entries(OP_KINDS).map(([opType, { sets }]) => [
    opType,
    listOpTypes(kind => sets !== undefined && kind.sets === sets),
  ]),
) as Readonly<Record<OpType, readonly OpType[]>>
