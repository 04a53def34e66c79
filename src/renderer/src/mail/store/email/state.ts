// The state of the e-mail store, with its initial values. Each field is a shallow ref: a list, map or set is
// replaced, never changed in place.

import type { UnifiedCategory } from '#shared/mail/categories.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import type { EmailAttachment, EmailRow, ThreadMetadata } from '#shared/types/email.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import type { ResurfacedThread } from '#shared/types/snooze.ts'
import type { MailtoFill, OpenEmailRequest } from '#shared/types/window-start.ts'

export type ListFilter = 'all' | 'unread' | 'with-attachments' | 'without-attachments'
export type InboxCategory = UnifiedCategory | 'all' | 'other'
export type ListErrorSource = 'sync' | 'mutation'

/** The viewed list, with the folders whose mail it shows. */
export type ListTarget = Readonly<{ scope: readonly AccountFolder[] }> &
  (Readonly<{ kind: 'aggregate'; folderKey: FolderKey }> | (Readonly<{ kind: 'single' }> & AccountFolder))

/** Maps a thread id to the messages of its conversation. The entry that was written last is at the end. */
export type ThreadCache = ReadonlyMap<string, readonly EmailRow[]>

/** One file of the open conversation, with the message that carries it. */
export type ThreadAttachmentEntry = Readonly<{
  attachment: EmailAttachment
  messageId: string
  /** The Message-ID header of that message. */
  rfcMessageId?: string | null | undefined
  accountId: string
  from: string | null
  date: string | null
}>

type View = {
  /** Null shows all accounts. */
  activeAccountId: string | null
  /** One of the next two names the folder: the id where the folder has no key, as with Scheduled and Snoozed. */
  activeFolderKey: FolderKey | null
  activeFolderId: string | null
  activeFilter: ListFilter
  filterFlagged: boolean
  /** The text that the list is searched for, in the cache only. */
  listSearchTerm: string
}

const createView = (): View => ({
  activeAccountId: null,
  activeFolderKey: 'inbox',
  activeFolderId: null,
  activeFilter: 'all',
  filterFlagged: false,
  listSearchTerm: '',
})

type List = {
  /** The loaded part of the whole list, newest first. */
  emails: readonly EmailRow[]
  threadsMetadata: ReadonlyMap<string, ThreadMetadata>
  /** The selected messages that are no longer in the loaded part of the list. */
  selectedRowsOutside: readonly EmailRow[]
  listLoading: boolean
  /** The list of all accounts has found its cache empty and waits for their syncs. */
  listFillPending: boolean
  listAwaitingFirstSync: boolean
  listError: string | null
  /** `floorMs`: how far down the list was complete after the last page, in epoch milliseconds. */
  loadMoreCursor: Readonly<{ pageToken: string | null; beforeDate: string | null; floorMs: number | null }>
  /** True when there are more rows below the window, in the cache or on the server. */
  listHasMore: boolean
  listLoadingMore: boolean
  loadMoreFailed: boolean
  /** The number of rows of the whole list above the loaded part. */
  windowHeadGap: number
  windowTotal: number
  windowLaneBusy: boolean
  /** The first message in view. Null at the top with nothing selected: there the user waits for new mail. */
  windowPlaceId: string | null
  /** How often the rows were read again. They may be the same, while mail that they do not show has changed. */
  listReloadCount: number
  /** ISO time at which a load last replaced the rows. */
  lastSyncTime: string | null
  /** Messages that stay in an unread or flagged list although they no longer match, oldest first. */
  unreadStickyEmailIds: ReadonlySet<string>
  unreadStickyThreadIds: ReadonlySet<string>
}

const createList = (): List => ({
  emails: [],
  threadsMetadata: new Map(),
  selectedRowsOutside: [],
  listLoading: false,
  listFillPending: false,
  listAwaitingFirstSync: false,
  listError: null,
  loadMoreCursor: { pageToken: null, beforeDate: null, floorMs: null },
  listHasMore: false,
  listLoadingMore: false,
  loadMoreFailed: false,
  windowHeadGap: 0,
  windowTotal: 0,
  windowLaneBusy: false,
  windowPlaceId: null,
  listReloadCount: 0,
  lastSyncTime: null,
  unreadStickyEmailIds: new Set(),
  unreadStickyThreadIds: new Set(),
})

type Counts = {
  /** The unread messages of the viewed folder. Null hides the number. */
  folderUnread: number | null
  folderFlagged: number
  categoryUnread: number | null
  inboxUnreadByAccount: ReadonlyMap<string, number>
  draftsCountByAccount: ReadonlyMap<string, number>
  /** Maps a `maskedFolderKey` to an unread number that replaces the server's while a change still waits to be sent. */
  maskedFolderUnread: ReadonlyMap<string, number>
  failedDraftIds: ReadonlySet<string>
}

const createCounts = (): Counts => ({
  folderUnread: null,
  folderFlagged: 0,
  categoryUnread: null,
  inboxUnreadByAccount: new Map(),
  draftsCountByAccount: new Map(),
  maskedFolderUnread: new Map(),
  failedDraftIds: new Set(),
})

/** A conversation that has come back from its snooze. Times are ISO text. */
export type ResurfacedEntry = Omit<ResurfacedThread, 'threadId'>

/** Scheduled and snoozed mail, which the backend keeps. The counts lack accounts that have not answered yet. */
type Later = {
  scheduledCountByAccount: ReadonlyMap<string, number>
  snoozedCountByAccount: ReadonlyMap<string, number>
  /** Maps a thread id of the loaded Snoozed list to the time at which the conversation returns. */
  snoozedUntilByThread: ReadonlyMap<string, string>
  /** The keys are account ids, and then thread ids. */
  resurfacedByAccount: ReadonlyMap<string, ReadonlyMap<string, ResurfacedEntry>>
}

const createLater = (): Later => ({
  scheduledCountByAccount: new Map(),
  snoozedCountByAccount: new Map(),
  snoozedUntilByThread: new Map(),
  resurfacedByAccount: new Map(),
})

type Reading = {
  selectedEmailId: string | null
  selectedThreadId: string | null
  /** The open message, and the members of its conversation. */
  detail: EmailRow | null
  thread: readonly EmailRow[] | null
  detailLoading: boolean
  /** The message that shows already while its text is still being read. */
  awaitedTextId: string | null
  detailError: string | null
  /** The messages of opened and unfolded conversations, without their bodies. */
  threadMessagesCache: ThreadCache
  expandedThreadMembers: ThreadCache
  threadLoadingIds: ReadonlySet<string>
  threadAttachments: readonly ThreadAttachmentEntry[]
  threadAttachmentsThreadId: string | null
  threadAttachmentsAccountId: string | null
  threadAttachmentsLoading: boolean
  composerActiveEmailId: string | null
}

const createReading = (): Reading => ({
  selectedEmailId: null,
  selectedThreadId: null,
  detail: null,
  thread: null,
  detailLoading: false,
  awaitedTextId: null,
  detailError: null,
  threadMessagesCache: new Map(),
  expandedThreadMembers: new Map(),
  threadLoadingIds: new Set(),
  threadAttachments: [],
  threadAttachmentsThreadId: null,
  threadAttachmentsAccountId: null,
  threadAttachmentsLoading: false,
  composerActiveEmailId: null,
})

/** Requests of other screens to the mail screen, which empties each field when it has acted. */
type Requests = {
  pendingOpenEmail: OpenEmailRequest | null
  pendingCompose: (Readonly<{ mode: 'new'; prefillTo: readonly string[] }> & MailtoFill) | null
  pendingEditDraft: Readonly<{ emailId: string; accountId: string }> | null
  pendingReply: Readonly<{ mode: 'reply' | 'replyAll' | 'forward'; origin: EmailRow }> | null
  /** The message to select again once the folder's list is loaded. */
  pendingRestoreEmailId: string | null
  suppressFolderRestore: boolean
  /** A new folder. The sidebar unfolds and scrolls until it is in view. */
  pendingFolderReveal: AccountFolder | null
}

const createRequests = (): Requests => ({
  pendingOpenEmail: null,
  pendingCompose: null,
  pendingEditDraft: null,
  pendingReply: null,
  pendingRestoreEmailId: null,
  suppressFolderRestore: false,
  pendingFolderReveal: null,
})

type NewMailbox = {
  /** The provider whose sign-in waits in the browser. */
  addAccountPending: string | null
  /** True when the sign-in for a first account has succeeded, and the roster does not list it yet. */
  oauthBindPending: boolean
}

const createNewMailbox = (): NewMailbox => ({ addAccountPending: null, oauthBindPending: false })

/** The state that screens read and write. */
export const createEmailState = () => ({
  ...createView(),
  ...createList(),
  ...createCounts(),
  ...createLater(),
  ...createReading(),
  ...createRequests(),
  ...createNewMailbox(),
})

export type EmailState = ReturnType<typeof createEmailState>

/** The state that several files of the store share and no screen sees. What one file alone needs stays in that file. */
export type InternalState = {
  /** The messages that are selected in the list. */
  selectedIds: ReadonlySet<string>
  /** The conversations that the list shows unfolded. */
  openThreadIds: ReadonlySet<string>
  /** True while older mail of some account is missing between the rows. */
  listHasGap: boolean
  listErrorSource: ListErrorSource | null
  /** How many syncs of the viewed folder have ended, and whether the last one went well. */
  viewSyncSettledCount: number
  viewSyncLastOk: boolean
  /** The folders that are being synced, by account and folder id. */
  syncingFolders: ReadonlyMap<string, AccountFolder>
  /** The chosen tab of each inbox, by `categoryScope`. */
  inboxCategories: ReadonlyMap<string, InboxCategory>
  /** The tab that is chosen while the list is searched. Each search begins with all tabs. */
  searchCategory: InboxCategory
  mailViewActive: boolean
  enhancedNotificationsEnabled: boolean
  notificationUnreadCount: number
  /** The new-mail dot while enhanced notifications are off. */
  legacyHasNewMail: boolean
}

export const createInternalState = (): InternalState => ({
  selectedIds: new Set(),
  openThreadIds: new Set(),
  listHasGap: false,
  listErrorSource: null,
  viewSyncSettledCount: 0,
  viewSyncLastOk: false,
  syncingFolders: new Map(),
  inboxCategories: new Map(),
  searchCategory: 'all',
  mailViewActive: false,
  enhancedNotificationsEnabled: false,
  notificationUnreadCount: 0,
  legacyHasNewMail: false,
})

/**
 * Counters that mark earlier work as stale: an action remembers the number and stops when it has changed. They only
 * rise, and a sign-out raises them all.
 */
export const createGenerations = () => ({
  /** Rises whenever the list is cleared. */
  listLoad: 0,
  /** Rises whenever the rows are replaced or the window jumps. */
  windowEpoch: 0,
  /** Rises whenever the thread caches are emptied. */
  threadCache: 0,
  /** Rises whenever the new-mail dot is set or cleared. */
  legacyBadge: 0,
  /** Rises with every `attachEventBus`. */
  attachment: 0,
})
