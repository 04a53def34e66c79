// The records of the message list, its properties, events and methods. `MailList` fills the body of a pane: the pane
// itself, its title, the filters and the tabs are the page's.

import type { FolderKey } from '#shared/mail/folders.ts'
import type { EmailRow, ThreadMetadata } from '#shared/types/email.ts'
import type { MessageRef } from '#shared/types/mail-changes.ts'
import type { ActionSource } from '../store/email/change-types.ts'
import type { MailRowMenuAction } from './row-menu/row-menu-items.ts'

/** What the row of an open conversation shows, from its cached messages. */
export type ThreadSummary = Readonly<{
  sendersLabel: string
  subject: string
  date: string
  latestAny: EmailRow
  hasDraft: boolean
}>

/** The loaded messages of one conversation, or one message alone. */
export type ThreadGroup = Readonly<{
  /** The thread id, or the message's own id when it has none. */
  key: string
  /** The newest member. */
  representative: EmailRow
  /** Newest first. */
  members: readonly EmailRow[]
  /** Epoch milliseconds of the representative; 0 when its date cannot be read. */
  newestDate: number
  sortTs: number
}>

export type ThreadRow = ThreadGroup &
  Readonly<{
    /** The number of messages in the conversation, loaded or not. */
    count: number
    unreadInGroup: boolean
    /** True when one of `members` is flagged. */
    marked: boolean
    summary: ThreadSummary | null
  }>

export type DateGroupKey = 'upcoming' | 'today' | 'yesterday' | 'earlier'

/** A group with an empty label has no heading. */
export type DateGroup = Readonly<{ key: DateGroupKey; label: string; threads: readonly ThreadRow[] }>

/** One line: a row, or a message of an open conversation below its row. */
export type ListEntry = Readonly<{
  id: string
  email: EmailRow
  row: ThreadRow
  isThreadMember: boolean
  /** The line's place among the messages of its conversation. */
  position: 'first' | 'middle' | 'last' | null
  showBadge: boolean
  badgeOpen: boolean
}>

export type ThreadMember = Readonly<{
  id: string
  accountId: string | null
  marked: boolean
  unread: boolean
}>

/** The closed conversation of the open message: an action on it reaches all its members. */
export type SelectedThreadContext = Readonly<{
  threadId: string
  accountId: string
  members: readonly ThreadMember[]
  aggregateUnread: boolean
  aggregateMarked: boolean
  representativeId: string
}>

/** A whole conversation, in the folder that the list shows. */
export type ListedThread = Readonly<{ threadId: string; accountId: string; sourceFolderId: string }>

/** Snoozes a conversation, or changes the time of its return. */
export type SnoozeRequest = Readonly<{
  threadId: string
  /** ISO text in UTC. */
  snoozedUntil: string
  /** A preset of the snooze menu, "typed" or "custom". */
  presetId: string
  accountId: string
  memberIds: readonly string[]
  /** The control in which the user has chosen the time, for the usage event. */
  surface?: string
}>

/** What the last tidy-up has moved, for the banner above the list. */
export type TidyRecap = Readonly<{
  count: number
  /** The folders that got the mail, the largest number first. */
  destinations: readonly Readonly<{ folderName: string; count: number; folderId?: string }>[]
  /** The plans that an undo reverts. */
  planIds: readonly string[]
  /** Null when the tidy-up has changed several accounts. */
  accountId: string | null
}>

export type CheckState = 'empty' | 'checked' | 'partial'

export type BulkSelectionSummary = Readonly<{
  count: number
  /** The messages that a removal changes. Replies in Sent were selected with their conversation, but stay. */
  removableCount: number
  anyUnread: boolean
  loadedCount: number
  /** Every loaded message is selected, and older or newer ones exist that the selection does not cover. */
  allLoadedSelected: boolean
  viewLabel: string
}>

export type LoadMoreTrigger = 'scroll' | 'explicit_pager'

/** The list reads the thread cache, the window's geometry and the reasons for an empty list from the store. */
export type MailListProps = Readonly<{
  /** The view's name, for screen readers. */
  viewLabel: string
  emails: readonly EmailRow[]
  threadsMetadata: ReadonlyMap<string, ThreadMetadata>
  folderKey: FolderKey | null
  folderId: string | null
  isScheduled: boolean
  isSnoozedView: boolean
  /** Maps a thread id to the ISO time at which the conversation returns. */
  snoozedUntilByThread?: ReadonlyMap<string, string>
  selectedEmailId: string | null
  selectedThreadId: string | null
  /** The next four hide actions that the view does not offer. */
  archiveHidden?: boolean
  spamHidden?: boolean
  snoozeHidden?: boolean
  deleteHidden?: boolean
  /** Drafts whose last save has failed. */
  failedDraftIds?: ReadonlySet<string>
  tidyRecap?: TidyRecap | null
  isUndoingTidy?: boolean
  /** The best matches of the list's search. */
  topResults?: readonly EmailRow[]
  loading: boolean
  loadingMore: boolean
  hasMore: boolean
}>

export type MailListEvents = {
  select: [email: EmailRow, keepsUnread?: boolean]
  /** `position` is the place among the top results, from 0. */
  'search-top-open': [email: EmailRow, position: number]
  'open-window': [email: EmailRow, source: 'dblclick' | 'context_menu']
  'row-compose': [mode: 'reply' | 'replyAll' | 'forward', email: EmailRow]
  /** Requests another folder of the message. */
  'open-folder': [accountId: string, folderId: string]
  'tidy-recap-open-folder': [folderId: string]
  'tidy-recap-undo': [planIds: readonly string[]]
  /** Requests all mail from the message's sender. */
  'find-emails-from': [sender: Readonly<{ email: string; displayName: string }>]
  'expand-thread': [thread: Readonly<{ threadId: string; accountId?: string }>]
  /** The conversation of the open message was closed. */
  'thread-collapsed': [representative: EmailRow]
  /** These three request the rows below the window, above it, or at a position of the whole list. */
  'load-more': [trigger: LoadMoreTrigger]
  'load-up': []
  'jump-to': [index: number]
  /** The list is empty because its sync failed, and the user wants to try again. */
  retry: []

  'snooze-thread': [snooze: SnoozeRequest]
  'unsnooze-thread': [thread: Readonly<{ threadId: string; accountId: string }>]

  'thread-archive': [thread: ListedThread & Readonly<{ memberIds: readonly string[] }>]
  'thread-trash': [thread: ListedThread & Readonly<{ memberIds: readonly string[] }>]
  'thread-move': [move: ListedThread & Readonly<{ targetFolderId: string }>]

  'selection-changed': [summary: BulkSelectionSummary]
  'bulk-delete': [ids: readonly string[], source?: ActionSource]
  'bulk-archive': [ids: readonly string[], source?: ActionSource]
  'bulk-spam': [ids: readonly string[], source?: ActionSource]
  /** `knownRows` are reported even if they have left the list meanwhile. */
  'bulk-report-phishing': [ids: readonly string[], source?: ActionSource, knownRows?: readonly MessageRef[]]
  'bulk-move': [move: Readonly<{ ids: readonly string[]; targetFolderId: string }>]
  'bulk-mark': [mark: Readonly<{ ids: readonly string[]; marked: boolean }>, source?: ActionSource]
  'bulk-mark-read': [mark: Readonly<{ ids: readonly string[]; isRead: boolean }>, source?: ActionSource]
}

export type MailListApi = Readonly<{
  selectedThreadContext(): SelectedThreadContext | null
  toggleThreadByKey(threadKey: string): void
  setThreadOpenByKey(threadKey: string, open: boolean): void
  openThread(threadId: string): void
  /** Focuses the line that had the focus last, or one in view. */
  takeFocus(): void
  /** The message of the line to which the arrow keys have led while another message is open. */
  findChosenEmail(): EmailRow | null
  /**
   * Runs the first of the actions that the line of `findChosenEmail` offers. False without such a line, or while
   * several messages are selected.
   */
  actOnChosenLine(...actions: readonly MailRowMenuAction[]): boolean
  scrollSelectedIntoView(): void
  scrollEmailIntoView(emailId: string, threadId?: string | null): void

  hasSelection(): boolean
  selectionCount(): number
  /** How many messages `selectAllLoaded` would select. */
  allLoadedCount(): number
  /** True when all loaded messages are selected, whether or not the view has more. */
  allLoadedSelected(): boolean
  selectAllCheckState(): CheckState
  selectAllLoaded(): void
  clearSelection(): void
  toggleBulkSelectById(emailId: string): void
  /** Opens the snooze menu of the open conversation; without one, the first of the list. */
  openSnoozeForSelection(): void
  /** Moves the end of the keyboard's range down or up. The first call starts it at the fallback. */
  extendBulkSelection(direction: 1 | -1, fallbackAnchorId: string | null): void

  bulkDelete(source?: ActionSource): void
  bulkArchive(source?: ActionSource): void
  bulkSpam(source?: ActionSource): void
  bulkMove(targetFolderId: string): void
  bulkMark(marked: boolean, source?: ActionSource): void
  bulkMarkRead(isRead: boolean, source?: ActionSource): void
}>
