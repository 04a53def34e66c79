import type { ImapAwarenessEntry } from '#shared/mail/imap-awareness.ts'
import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import type { AccountRemoval } from '#shared/types/account-removal.ts'
import type { AttachmentRequest, OpenWithChoice } from '#shared/types/attachment-requests.ts'
import type { UnifiedCategorySettings } from '#shared/types/category-settings.ts'
import type {
  ComposeEmailData,
  DraftRewire,
  FileUpload,
  PendingDraft,
  QueuedSend,
  SavedDraft,
} from '#shared/types/compose.ts'
import type { ContactQuery, DirectoryQuery, FoundContact } from '#shared/types/contacts.ts'
import type {
  EmailOpenResponse,
  EmailRow,
  InviteAnswer,
  InviteImport,
  InviteResponse,
  InviteTarget,
  ListWindowResult,
} from '#shared/types/email.ts'
import type {
  ImapSmtpCatalog,
  ImapSmtpDiscovery,
  ImapSmtpLogin,
  ImapSmtpPreset,
} from '#shared/types/imap-setup.ts'
import type {
  BatchChange,
  BatchOutcome,
  EndingTodo,
  InboxLabel,
  LateFailure,
  MessageChange,
  MessageRef,
  MessageRemoval,
  NewFolder,
  RemovalOutcome,
  RemovalReceipt,
  SourceFolder,
  TargetFolder,
  ThreadChange,
  UndoneMove,
  UndoneReport,
} from '#shared/types/mail-changes.ts'
import type {
  AccountsRefresh,
  AccountsUpdate,
  EmailsUpdate,
  FolderSyncEnd,
  FolderSyncStart,
  ProviderHealthSnapshot,
} from '#shared/types/mail-events.ts'
import type {
  AccountFolder,
  AggregateListRequest,
  AggregateLoadRequest,
  AggregateLoadResult,
  AggregateSyncRequest,
  CachedListPage,
  CachedListRequest,
  FolderUnreadOverrides,
  ListPage,
  ListWindowRequest,
  RemoteListRequest,
  ViewportCounts,
  ViewportRange,
} from '#shared/types/mail-lists.ts'
import type { MailSearch } from '#shared/types/mail-search.ts'
import type { MailTemplateContent, MailTemplatesPayload } from '#shared/types/mail-template.ts'
import type { MailTranslateEvent, MailTranslateRequest } from '#shared/types/mail-translate.ts'
import type { MailboxHint } from '#shared/types/mailbox-hint.ts'
import type { FolderMenuAction, FolderMenuRequest } from '#shared/types/menus.ts'
import type { CloudNotificationSettings } from '#shared/types/notifications.ts'
import type { AddAccountOptions, OauthReturn } from '#shared/types/oauth-return.ts'
import type {
  DraftSyncState,
  NetworkState,
  OpsDrainSuccess,
  OpsDrainSummary,
  OpsQueueSummary,
  OpsReauthNotice,
  OpsReductionHint,
  OutboxEntry,
  SendAsRecoveryAction,
  UndoRemovalRequest,
  UndoRemovalResult,
} from '#shared/types/op-queue.ts'
import type {
  EmailPrintArtifact,
  EmailPrintRequest,
  PdfSaveResult,
  PrintDialogWait,
  PrintResult,
} from '#shared/types/printing.ts'
import type { PromoSignatureChange, PromoSignatureSettings } from '#shared/types/promo-signature.ts'
import type {
  FolderStats,
  FolderStatsQuery,
  LocalThreadQuery,
  LocatedAccount,
  OpenEmailQuery,
  ReadEmailQuery,
  ThreadQuery,
} from '#shared/types/reading.ts'
import type {
  CancelScheduledRequest,
  CancelScheduledResult,
  ScheduledEmail,
  ScheduleResult,
} from '#shared/types/scheduled-email.ts'
import type {
  NewSignature,
  ProviderSignatures,
  SignatureAccountDefaults,
  SignaturePatch,
  SignaturesPayload,
} from '#shared/types/signature.ts'
import type {
  ResurfacedThread,
  SnoozeAccount,
  SnoozeAcknowledgement,
  SnoozedEmails,
  SnoozedPage,
  SnoozedQuery,
  SnoozeRecord,
  SnoozeTarget,
  UnsnoozeRequest,
} from '#shared/types/snooze.ts'
import type { UnsubscribeResult } from '#shared/types/unsubscribe.ts'
import type { AttachmentPreviewInit, ComposeRequest, EmailDetailInit } from '#shared/types/window-start.ts'
import { dezarudForwardTable } from './dezarud-forward.ts'
import { semanticSearchTable } from './semantic-search.ts'
import { event, operation, plainOperation } from './table.ts'
import { tidyTable } from './tidy.ts'

/** The mailboxes of the signed-in user. */
export const mailTable = {
  /**
   * Returns the accounts in display order, without waiting for the network once they are stored. Empty only
   * when the server has said so: while that is unknown it fails with "accounts_unavailable", and with
   * "mailbox_not_open" without a mailbox.
   */
  listAccounts: operation<[options?: Readonly<{ includeFolders?: boolean }>], readonly Account[]>(),
  /** Asks the server at once. The accounts come with `onAccountsUpdated`. */
  refreshAccounts: operation<[], AccountsRefresh>(),
  getProviderHealth: operation<[], ProviderHealthSnapshot>(),
  /** Reports whether the browser believes to be online. */
  sendOpsNavigatorStatus: operation<[isOnline: boolean], true>(),
  opsGetNetworkState: operation<[], Readonly<{ state: NetworkState }>>(),

  /** Returns when the browser is open. The outcome comes with `onOauthReturn`. */
  addAccount: operation<[provider: 'google' | 'outlook', options?: AddAccountOptions], true>(),
  /** The provider whose consent page the user has open. */
  onAddAccountPending: event<Readonly<{ provider: 'google' | 'outlook' | null }>>(),
  /** Connects an IMAP account, or gives a connected one its new password. */
  connectImapSmtp: operation<[login: ImapSmtpLogin], Account>(),
  discoverImapSmtp: operation<[email: string], ImapSmtpDiscovery>(),
  listImapSmtpCatalog: operation<[], ImapSmtpCatalog>(),
  listImapSmtpPresets: operation<[], readonly ImapSmtpPreset[]>(),
  /**
   * Starts a chat that helps to connect an IMAP account. The backend submits the prompt itself: the window
   * only opens the chat.
   */
  startImapAgentHandoff: operation<
    [request: Readonly<{ email: string; prompt: string }>],
    Readonly<{ projectId: string }>
  >(),

  /** Fails with the codes "account-remove-still-present" and "account-remove-unconfirmed". */
  removeAccount: operation<[removal: AccountRemoval], true>(),
  /** The first account becomes the primary one. The new order comes with `onAccountsUpdated`. */
  reorderAccounts: operation<[accountIds: readonly string[]], true>(),
  /**
   * Sets the address that new messages of the account come from; null clears it. Returns what the server has
   * stored.
   */
  setPreferredFromAddress: operation<
    [change: Readonly<{ accountId: string; fromAddress: string | null }>],
    string | null
  >(),
  /**
   * Sets the name that recipients see; null clears it. Returns what the server has stored, which also comes
   * with `onAccountsUpdated`.
   */
  setSenderName: operation<[accountId: string, senderName: string | null], string | null>(),
  /** Called before a new sign-in for the account. */
  clearAuthFailures: operation<[accountId: string], true>(),
  /** Distinguishes a user who has removed their last account from a new one. */
  hadAnyAccount: operation<[], boolean>(),

  /** Returns the same hint until it is acknowledged. */
  peekMailboxHint: operation<[], MailboxHint | null>(),
  /** Called once the hint is shown. Returns false for a hint that is not queued. */
  ackMailboxHint: operation<[deliveryId: string], boolean>(),
  onMailboxHintPending: event(),
  getImapAwarenessEntry: operation<[profile: string], ImapAwarenessEntry | null>(),
  /** Counts the nudge only when it was due. */
  recordImapAwarenessShown: operation<[profile: string], ImapAwarenessEntry | null>(),
  /** Returns false for a profile that has no such nudge. */
  recordImapAwarenessVerdict: operation<[profile: string, verdict: 'dismissed' | 'connected'], boolean>(),

  /** Reads the rows for the message list, without asking a server. */
  listWindowRead: operation<[request: ListWindowRequest], ListWindowResult>(),
  /** Reads a page and counts the whole folder. */
  listFromCache: operation<[request: CachedListRequest], CachedListPage>(),
  /**
   * Reads a page from the server, stores it, and lowers the folder's floor to it. Rows have bodies only when
   * the request asks for them.
   */
  listFromNetwork: operation<[request: RemoteListRequest], ListPage>(),
  /** The `total` of the answer is the number of rows in the page. */
  listFromCacheAggregate: operation<[request: AggregateListRequest], ListPage>(),
  /** Fails only when every account fails. New rows come with `onEmailsUpdated`. */
  kickoffAggregateSync: operation<[request: AggregateSyncRequest], true>(),
  /** Brings older mail into the cache. The window then reads its list again. */
  loadMoreAggregate: operation<[request: AggregateLoadRequest], AggregateLoadResult>(),
  /** Names the folder that the user looks at. It is refreshed at once, and then regularly. */
  setActiveFolder: operation<[folder: AccountFolder], true>(),
  /** Syncs a folder now. Fails with the sync's reason. */
  updateFolder: operation<[folder: AccountFolder], true>(),
  reconcileViewport: operation<[range: ViewportRange], ViewportCounts>(),

  getUnifiedCategorySettings: operation<[], UnifiedCategorySettings>(),
  /** Settings that are left out stay as they are. Fails when the server does not accept `enabled`. */
  updateUnifiedCategorySettings: operation<
    [change: Partial<UnifiedCategorySettings>],
    UnifiedCategorySettings
  >(),
  onOauthReturn: event<OauthReturn>(),
  /** Accounts were added or removed, or their permissions have changed. */
  onAccountsChanged: event(),
  onAccountsUpdated: event<AccountsUpdate>(),
  onProviderHealthChanged: event<ProviderHealthSnapshot>(),

  onFolderSyncStarted: event<FolderSyncStart>(),
  onFolderSyncCompleted: event<FolderSyncEnd>(),
  onEmailsUpdated: event<EmailsUpdate>(),
  onNewMailArrived: event<Readonly<{ accountId: string; enhancedNotificationsEnabled: boolean }>>(),
  /** The message is gone on the server. */
  onEmailRemoved: event<Readonly<{ accountId: string | null; emailId: string }>>(),
  /** The message has left this folder and still exists elsewhere. */
  onEmailUnmappedFromFolder: event<Readonly<{ accountId: string; folderId: string; emailId: string }>>(),

  /** Fails with the codes "draft-not-synced", "email-gone" and "group-open-failed". */
  openEmail: operation<[query: OpenEmailQuery], EmailOpenResponse>(),
  /** Fails with the codes of `openEmail`, and with "cache-miss". */
  readEmail: operation<[query: ReadEmailQuery], EmailRow>(),
  /** Reads the conversation from the server, with the bodies. */
  listThreadMessages: operation<[query: ThreadQuery], readonly EmailRow[]>(),
  /** Reads the conversation from the cache, newest first. */
  getLocalThreadMembers: operation<[query: LocalThreadQuery], readonly EmailRow[]>(),
  /** Null when the message is not cached. */
  locateEmail: operation<[query: Readonly<{ emailId: string }>], LocatedAccount | null>(),
  /** The cache has a newer body or newer attachments of the message. */
  onEmailDetailUpdated: event<Readonly<{ accountId: string; emailId: string }>>(),

  /** Needs the network. The cached message then carries the user's answer. */
  respondCalendarInvite: operation<[answer: InviteAnswer], InviteResponse>(),
  /**
   * Copies the meeting into the calendar that `respondCalendarInvite` has offered. Needs the network. A
   * refusal is a result, not a failure.
   */
  importCalendarInvite: operation<[target: InviteTarget], InviteImport>(),
  onLateFailure: event<LateFailure>(),

  folderStats: operation<[query: FolderStatsQuery], FolderStats>(),
  /** Counts in the cache. Null when the account or its folder is unknown, as in `countDrafts`. */
  countInboxUnread: operation<[query: Readonly<{ accountId: string }>], Readonly<{ count: number | null }>>(),
  countDrafts: operation<[query: Readonly<{ accountId: string }>], Readonly<{ count: number | null }>>(),
  /** Returns the accounts with the server's counts. Unless forced, it may wait ten seconds for its turn. */
  refreshUnreadCounts: operation<[options?: Readonly<{ force?: boolean }>], readonly Account[]>(),
  /** The badges that differ from the server's counts because of the user's own changes. */
  maskedFolderUnread: operation<[], FolderUnreadOverrides>(),
  /** Queues the change. Lists and counts show it with their next read. */
  markFolderRead: operation<[folder: AccountFolder], true>(),
  /**
   * Marks the folder read in every account. Fails only when all accounts fail. A key that does not offer it
   * changes nothing.
   */
  markAggregateFolderRead: operation<[request: Readonly<{ folderKey: string }>], true>(),
  /** Returns when the menu closes: null when nothing was picked. */
  popupFolderMenu: plainOperation<[request: FolderMenuRequest], FolderMenuAction | null>(),

  /**
   * Returns once the message is stored, held for the user's Undo Send delay. Its outcome comes with the
   * queue's events.
   */
  send: operation<[message: ComposeEmailData], QueuedSend>(),
  /**
   * Sends the message at its `scheduledTime`. Needs the network; after a failure the draft is still there.
   */
  scheduleSend: operation<[message: ComposeEmailData], ScheduleResult>(),
  listScheduled: operation<[query: Readonly<{ accountId: string }>], readonly ScheduledEmail[]>(),
  /** A cancelled message becomes a draft, once. */
  cancelScheduled: operation<[request: CancelScheduledRequest], CancelScheduledResult>(),

  opsQueueSummary: operation<[], OpsQueueSummary>(),
  /** Lists the queued changes of all accounts and of every status, oldest first. */
  opsListOutbox: operation<[], readonly OutboxEntry[]>(),
  /** Returns false when the change has not failed for good. */
  opsRetryDead: operation<[opId: string], boolean>(),
  /**
   * Discards a change, whatever its status. A send becomes a draft. Returns false when the change is gone
   * already.
   */
  opsDiscardOp: operation<[opId: string], boolean>(),
  /** Undoes a held send. Returns false when it is too late; after a failure the message leaves too. */
  opsDiscardHeldSend: operation<[opId: string], boolean>(),
  /** Recovers a send whose sender address was refused. Returns whether another send has taken its place. */
  recoverSendAsFailure: operation<[opId: string, action: SendAsRecoveryAction], boolean>(),

  /**
   * Changes return once they are queued, and lists show them from then on. They fail with
   * "GROUP_OP_UNSUPPORTED" for a post of a group mailbox; archiving and moving fail with
   * "SNOOZED_MAIL_IMMOVABLE" for snoozed mail.
   */
  markRead: operation<[change: MessageChange & Readonly<{ isRead: boolean }>], true>(),
  toggleStar: operation<[change: MessageChange & Readonly<{ isStarred: boolean }>], true>(),
  /** Needs the `folderId`, as does `remove`. */
  archive: operation<[change: MessageRemoval], RemovalReceipt>(),
  remove: operation<[change: MessageRemoval], RemovalReceipt>(),
  /**
   * Without a `folderId` the move goes straight to the server. Returns false when an undo finds nothing to
   * bring back.
   */
  moveToFolder: operation<
    [change: MessageRemoval & TargetFolder & EndingTodo & UndoneMove & InboxLabel],
    boolean
  >(),
  markSpam: operation<[change: MessageRemoval], true>(),
  markNotSpam: operation<[change: MessageRemoval & UndoneReport], true>(),
  reportPhishing: operation<[change: MessageRemoval], true>(),
  threadMove: operation<[change: ThreadChange & TargetFolder], true>(),
  threadArchive: operation<[change: ThreadChange], RemovalReceipt>(),
  threadTrash: operation<[change: ThreadChange], RemovalReceipt>(),
  /** Changes of a selection skip the posts of group mailboxes. */
  markReadBatch: operation<[batch: BatchChange & Readonly<{ isRead: boolean }>], true>(),
  toggleStarBatch: operation<[batch: BatchChange & Readonly<{ isStarred: boolean }>], true>(),
  /** In this and the next two, items without a `folderId` go straight to the server and have no undo. */
  archiveBatch: operation<[batch: BatchChange], RemovalOutcome>(),
  moveToFolderBatch: operation<[batch: BatchChange & TargetFolder & UndoneMove], BatchOutcome>(),
  deleteBatch: operation<[batch: BatchChange & SourceFolder], RemovalOutcome>(),
  undoRemoval: operation<[request: UndoRemovalRequest], UndoRemovalResult>(),
  /**
   * Releases the moves that were held for their undo, once nothing offers it any more: mail that has not
   * left yet is missing in the folder to which it moves.
   */
  sendHeldMoves: operation<[folder: AccountFolder], true>(),
  /** Waits for the server. The new folder tree comes with `onAccountsUpdated`. */
  createFolder: operation<[folder: NewFolder], Folder>(),

  /**
   * Snoozing needs the network. A conversation that is snoozed already gets the new time, an ISO time in
   * UTC. Fails with the codes "snoozed_until_in_past" and "snoozed_until_too_far", and for a post of a group
   * mailbox as the changes above.
   */
  snoozeThread: operation<[snooze: SnoozeTarget & Readonly<{ snoozedUntil: string }>], SnoozeRecord>(),
  /** Also succeeds when the conversation was not snoozed. */
  unsnoozeThread: operation<[thread: UnsnoozeRequest], true>(),
  /**
   * Counts the snoozed conversations with the first page, which may wait 15 seconds for its turn unless it
   * is forced.
   */
  listSnoozed: operation<[query: SnoozedQuery], SnoozedPage>(),
  listSnoozedEmails: operation<[query: SnoozeAccount], SnoozedEmails>(),
  /** Reads from the cache the conversations that have come back. */
  listResurfaced: operation<[query: Readonly<{ accountId: string }>], readonly ResurfacedThread[]>(),
  /** Called whenever the user opens a conversation, whether or not it was snoozed. */
  snoozeAcknowledge: operation<[thread: SnoozeTarget], SnoozeAcknowledgement>(),

  /** Needs the network. Fails when the message offers no way to unsubscribe. */
  unsubscribe: operation<[message: MessageRef], UnsubscribeResult>(),

  /** Returns once the text is safe on this device. */
  upsertDraft: operation<[draft: ComposeEmailData], SavedDraft>(),
  deleteDraft: operation<
    [
      draft: MessageRef &
        Readonly<{
          draftId?: string | null
          /** The message goes on elsewhere, so that nobody is told of a deleted draft. */
          isReplaced?: boolean
        }>,
    ],
    true
  >(),
  getPendingDraft: operation<[emailId: string], PendingDraft | null>(),
  clearPendingDraft: operation<[emailId: string], true>(),
  isEmailInOwnDrafts: operation<[query: MessageRef], boolean>(),
  /** Lists the drafts whose newest text has not reached the server. */
  listFailedDraftIds: operation<[account: string | Readonly<{ accountId: string }>], readonly string[]>(),
  uploadAttachment: operation<[file: FileUpload], Readonly<{ storageUrl: string; pageUrl: string | null }>>(),
  uploadInlineImage: operation<[file: FileUpload], Readonly<{ fileWrapperUrl: string }>>(),
  /** Uploads a file that the assistant will read. */
  uploadAgentFile: operation<[file: FileUpload], Readonly<{ fileWrapperUrl: string }>>(),

  /** Asks the user where to save the file. Fails with "cancelled" when they close the dialog. */
  downloadAttachment: operation<
    [file: AttachmentRequest & Readonly<{ openAfter?: boolean }>],
    Readonly<{ path: string }>
  >(),
  /** Opens the file with the program that the user last chose for its type, else with the system's. */
  openAttachmentExternally: operation<[file: AttachmentRequest], true>(),
  /**
   * Opens the file with another program. Without `choose` and `appPath` that is the system's, also the next
   * time. Fails with "cancelled" when the user closes the dialog.
   */
  openAttachmentWith: operation<
    [file: AttachmentRequest & Readonly<{ appPath?: string | null; choose?: boolean }>],
    Readonly<{ path: string; app: OpenWithChoice | null }>
  >(),
  listOpenWithApps: operation<
    [query: Readonly<{ filename: string }>],
    Readonly<{ supported: boolean; apps: readonly OpenWithChoice[] }>
  >(),
  fetchAttachmentBytes: operation<[file: AttachmentRequest], Readonly<{ bytes: Uint8Array }>>(),
  fetchAttachmentBytesFromStorageUrl: operation<
    [file: Readonly<{ storageUrl: string; filename: string }>],
    Readonly<{ bytes: Uint8Array }>
  >(),
  /** Null when this device cannot convert the picture. */
  convertImageToJpeg: operation<[picture: FileUpload], Readonly<{ jpegBytes: Uint8Array | null }>>(),
  /** Loads only from the web, and only pictures that a signature can hold. */
  fetchSignatureImage: operation<
    [picture: Readonly<{ url: string }>],
    Readonly<{ bytes: Uint8Array; mimeType: string }>
  >(),

  /** Returns when the window is there. It closes with the window that asks. */
  openAttachmentPreviewWindow: operation<[init: AttachmentPreviewInit], true>(),
  /** Returns when the window is there. A conversation that has a window already gets no second one. */
  openEmailDetailWindow: operation<[request: EmailDetailInit & Readonly<{ source: string }>], true>(),
  /** Called by a window whose message is gone. */
  closeEmailDetailWindow: operation<[], true>(),
  /** Called by a window that writes no messages itself. */
  requestComposeInMainWindow: operation<[request: ComposeRequest], true>(),
  prepareEmailPrint: operation<[request: EmailPrintRequest], EmailPrintArtifact>(),
  /** Returns when the user has confirmed or cancelled. */
  printEmail: operation<[request: Readonly<{ artifactId: string; jobId: string }>], PrintResult>(),
  /** Asks the user where to save the file, and then disposes of the print. */
  saveEmailPdf: operation<[request: Readonly<{ artifactId: string }>], PdfSaveResult>(),
  disposeEmailPrint: operation<[request: Readonly<{ artifactId: string }>], true>(),
  onPrintDialogWait: event<PrintDialogWait>(),

  /** Without a network, returns the signatures as the server last confirmed them. */
  listSignatures: operation<[], SignaturesPayload>(),
  /** Each change needs the network, and returns all signatures. */
  createSignature: operation<[signature: NewSignature], SignaturesPayload>(),
  updateSignature: operation<[id: string, patch: SignaturePatch], SignaturesPayload>(),
  deleteSignature: operation<[id: string], SignaturesPayload>(),
  setSignatureAccountDefaults: operation<[defaults: SignatureAccountDefaults], SignaturesPayload>(),
  /** Reads the signatures that the provider has, and stores nothing. Outlook's are read likewise. */
  syncGmailSignatures: operation<[query: Readonly<{ accountId: string }>], ProviderSignatures>(),
  syncOutlookSignatures: operation<[query: Readonly<{ accountId: string }>], ProviderSignatures>(),
  getPromoSignatureSettings: operation<[], PromoSignatureSettings>(),
  /** Fails when the server does not accept the change. */
  updatePromoSignatureSettings: operation<[change: PromoSignatureChange], PromoSignatureSettings>(),

  listMailTemplates: operation<[], MailTemplatesPayload>(),
  /** Returns all templates, as the next two do. */
  createMailTemplate: operation<[template: MailTemplateContent], MailTemplatesPayload>(),
  updateMailTemplate: operation<[id: string, patch: Partial<MailTemplateContent>], MailTemplatesPayload>(),
  deleteMailTemplate: operation<[id: string], MailTemplatesPayload>(),
  markMailTemplateUsed: operation<[use: Readonly<{ id: string }>], true>(),

  /**
   * Reads the address book of the cache, as `searchContacts` does: the most frequent first, then the most
   * recent.
   */
  topContacts: operation<[query?: Readonly<{ limit?: number }>], readonly FoundContact[]>(),
  searchContacts: operation<[query: ContactQuery], readonly FoundContact[]>(),
  /** Asks the provider's directory, which needs the network. IMAP accounts have none. */
  searchContactsRemote: operation<[query: DirectoryQuery], readonly FoundContact[]>(),

  /** Searches the cache, newest first. */
  search: operation<[search: MailSearch], readonly EmailRow[]>(),
  searchScope: operation<[], Readonly<{ indexedCount: number }>>(),
  ...dezarudForwardTable,
  ...semanticSearchTable,
  ...tidyTable,

  /** Starts a translation. Its results come as events, which reach every window. */
  translateStart: operation<[request: MailTranslateRequest], true>(),
  /** No event of the run follows. Any id is safe. */
  translateCancel: operation<[run: Readonly<{ reqId: string }>], true>(),
  onTranslateEvent: event<MailTranslateEvent>(),

  /** Returns the settings as the server has them. A change is announced with `onAccountsUpdated`. */
  getNotificationSettings: operation<[], CloudNotificationSettings>(),
  /** Returns the saved mode. */
  setNotificationMode: operation<[mode: MailNotificationMode], MailNotificationMode>(),
  /** With null the account follows the default mode again. */
  setAccountNotificationMode: operation<
    [accountId: string, mode: MailNotificationMode | null],
    CloudNotificationSettings
  >(),
  setEnhancedNotificationsEnabled: operation<[isEnabled: boolean], CloudNotificationSettings>(),
  /** Makes this device follow the user's modes again. */
  resetDeviceNotificationSettings: operation<[], CloudNotificationSettings>(),
  listNotificationAccounts: operation<[], readonly Account[]>(),
  /** The choice for all accounts, kept on this device. It counts while enhanced notifications are off. */
  getLegacyNotificationMode: operation<[], 'all' | 'none'>(),
  setLegacyNotificationMode: operation<[mode: 'all' | 'none'], 'all' | 'none'>(),
  /** Returns the number on the application's icon. */
  getNotificationBadgeCount: operation<[], number>(),
  /** Called by the main window whenever its own unread count changes. */
  reportBadgeCount: operation<[count: number], true>(),
  onNotificationBadgeUpdated: event<number>(),

  onOpsQueueChanged: event<OpsQueueSummary>(),
  onOpsDrainErrors: event<OpsDrainSummary>(),
  onOpsDrainSuccess: event<OpsDrainSuccess>(),
  onOpsReauthNeeded: event<OpsReauthNotice>(),
  onOpsReductionMerged: event<OpsReductionHint>(),
  onOpsNetworkStateChanged: event<Readonly<{ state: NetworkState }>>(),
  onDraftSyncState: event<DraftSyncState>(),
  onDraftIdRewired: event<DraftRewire>(),
} as const
