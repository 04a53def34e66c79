// The records of the message list, and what it takes from and gives to the page. `MailList` fills the body of a pane:
// the pane itself, its title, the filters and the tabs are the page's.

import type { FolderKey } from '#shared/mail/folders.ts'
import type { EmailRow, ThreadMetadata } from '#shared/types/email.ts'

/** Of an open conversation, from its cached members. */
export type ThreadSummary = Readonly<{
  sendersLabel: string
  subject: string
  date: string
  latestAny: EmailRow
  hasDraft: boolean
}>

/** The loaded messages of one conversation, or one message alone. */
export type ThreadGroup = Readonly<{
  /** The thread id, else the message's own. */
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
    /** Of the whole conversation, loaded or not. */
    count: number
    unreadInGroup: boolean
    /** One of `members` is flagged. */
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
  /** Among the members of its conversation. */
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

export type LoadMoreTrigger = 'scroll' | 'explicit_pager'

/** The list reads the thread cache, the window's geometry and the reasons for an empty list from the store. */
export type MailListProps = Readonly<{
  /** The view's name, for assistive technology. */
  viewLabel: string
  emails: readonly EmailRow[]
  threadsMetadata: ReadonlyMap<string, ThreadMetadata>
  folderKey: FolderKey | null
  folderId: string | null
  isScheduled: boolean
  isSnoozedView: boolean
  /** ISO times by thread id. */
  snoozedUntilByThread?: ReadonlyMap<string, string>
  selectedEmailId: string | null
  selectedThreadId: string | null
  loading: boolean
  loadingMore: boolean
  hasMore: boolean
}>

export type MailListEvents = {
  select: [email: EmailRow]
  'open-window': [email: EmailRow, source: 'dblclick']
  'expand-thread': [thread: Readonly<{ threadId: string; accountId?: string }>]
  /** The open message has gone out of sight with its conversation. */
  'thread-collapsed': [representative: EmailRow]
  /** Asks for the rows below the window, above it, or at a position of the whole list. */
  'load-more': [trigger: LoadMoreTrigger]
  'load-up': []
  'jump-to': [index: number]
  /** The list is empty because its sync failed, and the user wants to try again. */
  retry: []
}

export type MailListApi = Readonly<{
  selectedThreadContext(): SelectedThreadContext | null
  toggleThreadByKey(threadKey: string): void
  setThreadOpenByKey(threadKey: string, open: boolean): void
  openThread(threadId: string): void
  scrollSelectedIntoView(): void
  scrollEmailIntoView(emailId: string, threadId?: string | null): void
}>
