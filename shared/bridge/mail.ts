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
   * In display order, without waiting for the network once they are stored. Empty only when the server has said so;
   * while that is unknown it fails with "accounts_unavailable", and with "mailbox_not_open" without a mailbox.
   */
  listAccounts: operation<[options?: Readonly<{ includeFolders?: boolean }>], readonly Account[]>(),
  /** Asks the server at once. The accounts come with `onAccountsUpdated`. */
  refreshAccounts: operation<[], AccountsRefresh>(),
  getProviderHealth: operation<[], ProviderHealthSnapshot>(),
  /** What the browser believes of the network. */
  sendOpsNavigatorStatus: operation<[isOnline: boolean], true>(),
  opsGetNetworkState: operation<[], Readonly<{ state: NetworkState }>>(),

  /** Answers when the browser is open. The outcome comes with `onOauthReturn`. */
  addAccount: operation<[provider: 'google' | 'outlook', options?: AddAccountOptions], true>(),
  /** The provider whose consent page is waited for. */
  onAddAccountPending: event<Readonly<{ provider: 'google' | 'outlook' | null }>>(),
  /** Also gives a connected mailbox a new password. */
  connectImapSmtp: operation<[login: ImapSmtpLogin], Account>(),
  discoverImapSmtp: operation<[email: string], ImapSmtpDiscovery>(),
  listImapSmtpCatalog: operation<[], ImapSmtpCatalog>(),
  listImapSmtpPresets: operation<[], readonly ImapSmtpPreset[]>(),
  /** The backend submits the prompt itself: the window only opens the chat. */
  startImapAgentHandoff: operation<
    [request: Readonly<{ email: string; prompt: string }>],
    Readonly<{ projectId: string }>
  >(),

  /** Fails with the codes "account-remove-still-present" and "account-remove-unconfirmed". */
  removeAccount: operation<[removal: AccountRemoval], true>(),
  /** The first becomes the primary account. The new order comes with `onAccountsUpdated`. */
  reorderAccounts: operation<[accountIds: readonly string[]], true>(),
  /** The address that new messages of the account come from. Null clears it. Answers what the server has stored. */
  setPreferredFromAddress: operation<
    [change: Readonly<{ accountId: string; fromAddress: string | null }>],
    string | null
  >(),
  /**
   * The name that recipients see. Null clears it. Answers what the server has stored, which also comes with
   * `onAccountsUpdated`.
   */
  setSenderName: operation<[accountId: string, senderName: string | null], string | null>(),
  /** Before a new sign-in for the account. */
  clearAuthFailures: operation<[accountId: string], true>(),
  /** Tells a mailbox that was lost from a first run. */
  hadAnyAccount: operation<[], boolean>(),

  /** The same one until it is acknowledged. */
  peekMailboxHint: operation<[], MailboxHint | null>(),
  /** Once it is shown. False for a hint that is not queued. */
  ackMailboxHint: operation<[deliveryId: string], boolean>(),
  onMailboxHintPending: event(),
  getImapAwarenessEntry: operation<[profile: string], ImapAwarenessEntry | null>(),
  /** Counts only a showing that was due. */
  recordImapAwarenessShown: operation<[profile: string], ImapAwarenessEntry | null>(),
  /** False for a profile that has no such nudge. */
  recordImapAwarenessVerdict: operation<[profile: string, verdict: 'dismissed' | 'connected'], boolean>(),

  /** The message list reads with this. Never asks a server. */
  listWindowRead: operation<[request: ListWindowRequest], ListWindowResult>(),
  /** Counts the whole folder: for a first page and for totals. */
  listFromCache: operation<[request: CachedListRequest], CachedListPage>(),
  /** Also stores the page, and lowers the folder's floor to it. Without bodies unless it asks for them. */
  listFromNetwork: operation<[request: RemoteListRequest], ListPage>(),
  /** Its `total` is the number of rows in the page. */
  listFromCacheAggregate: operation<[request: AggregateListRequest], ListPage>(),
  /** Fails only when every account has. New rows come with `onEmailsUpdated`. */
  kickoffAggregateSync: operation<[request: AggregateSyncRequest], true>(),
  /** Brings older mail into the cache; the window then reads its list again. */
  loadMoreAggregate: operation<[request: AggregateLoadRequest], AggregateLoadResult>(),
  /** The folder that the user looks at is refreshed at once, and then regularly. */
  setActiveFolder: operation<[folder: AccountFolder], true>(),
  /** Syncs it now. Fails with the sync's reason. */
  updateFolder: operation<[folder: AccountFolder], true>(),
  reconcileViewport: operation<[range: ViewportRange], ViewportCounts>(),

  getUnifiedCategorySettings: operation<[], UnifiedCategorySettings>(),
  /** What is left out stays. Fails when the server does not take over `enabled`. */
  updateUnifiedCategorySettings: operation<
    [change: Partial<UnifiedCategorySettings>],
    UnifiedCategorySettings
  >(),
  onOauthReturn: event<OauthReturn>(),
  /** Which mailboxes there are, or what they may do. */
  onAccountsChanged: event(),
  onAccountsUpdated: event<AccountsUpdate>(),
  onProviderHealthChanged: event<ProviderHealthSnapshot>(),

  onFolderSyncStarted: event<FolderSyncStart>(),
  onFolderSyncCompleted: event<FolderSyncEnd>(),
  onEmailsUpdated: event<EmailsUpdate>(),
  onNewMailArrived: event<Readonly<{ accountId: string; enhancedNotificationsEnabled: boolean }>>(),
  /** It is gone on the server. */
  onEmailRemoved: event<Readonly<{ accountId: string | null; emailId: string }>>(),
  /** It has left this folder and still exists elsewhere. */
  onEmailUnmappedFromFolder: event<Readonly<{ accountId: string; folderId: string; emailId: string }>>(),

  /** Fails with the codes "draft-not-synced", "email-gone" and "group-open-failed". */
  openEmail: operation<[query: OpenEmailQuery], EmailOpenResponse>(),
  /** Fails likewise, and with the code "cache-miss". */
  readEmail: operation<[query: ReadEmailQuery], EmailRow>(),
  /** From the server, with the bodies. */
  listThreadMessages: operation<[query: ThreadQuery], readonly EmailRow[]>(),
  /** From the cache, newest first. */
  getLocalThreadMembers: operation<[query: LocalThreadQuery], readonly EmailRow[]>(),
  /** Null for a message that is not cached. */
  locateEmail: operation<[query: Readonly<{ emailId: string }>], LocatedAccount | null>(),
  /** The cache has a newer body or newer attachments of it. */
  onEmailDetailUpdated: event<Readonly<{ accountId: string; emailId: string }>>(),

  /** These two need the network. The cached message then carries the answer. */
  respondCalendarInvite: operation<[answer: InviteAnswer], InviteResponse>(),
  /** Copies the meeting into the calendar that the answer has offered. Being refused is no failure. */
  importCalendarInvite: operation<[target: InviteTarget], InviteImport>(),
  onLateFailure: event<LateFailure>(),

  folderStats: operation<[query: FolderStatsQuery], FolderStats>(),
  /** Both count in the cache, and answer null when the account or its folder is unknown. */
  countInboxUnread: operation<[query: Readonly<{ accountId: string }>], Readonly<{ count: number | null }>>(),
  countDrafts: operation<[query: Readonly<{ accountId: string }>], Readonly<{ count: number | null }>>(),
  /** Answers the accounts with the server's counts. Unless forced, it may wait ten seconds for its turn. */
  refreshUnreadCounts: operation<[options?: Readonly<{ force?: boolean }>], readonly Account[]>(),
  /** The badges that differ from those counts because of the user's own changes. */
  maskedFolderUnread: operation<[], FolderUnreadOverrides>(),
  /** Queues it. Lists and counts show it with their next read. */
  markFolderRead: operation<[folder: AccountFolder], true>(),
  /** In every account. Fails only when all have; a key that does not offer it changes nothing. */
  markAggregateFolderRead: operation<[request: Readonly<{ folderKey: string }>], true>(),
  /** Answers when the menu closes: null when nothing was picked. */
  popupFolderMenu: plainOperation<[request: FolderMenuRequest], FolderMenuAction | null>(),

  /** Answers once the message is stored, held for the user's Undo Send delay. Its outcome comes with the queue's events. */
  send: operation<[message: ComposeEmailData], QueuedSend>(),
  /** For its `scheduledTime`. Needs the network; after a failure the draft is still there. */
  scheduleSend: operation<[message: ComposeEmailData], ScheduleResult>(),
  listScheduled: operation<[query: Readonly<{ accountId: string }>], readonly ScheduledEmail[]>(),
  /** A cancelled message becomes a draft, once. */
  cancelScheduled: operation<[request: CancelScheduledRequest], CancelScheduledResult>(),

  opsQueueSummary: operation<[], OpsQueueSummary>(),
  /** The queue's rows of all accounts and of every status, oldest first. */
  opsListOutbox: operation<[], readonly OutboxEntry[]>(),
  /** False when the operation has not failed for good. */
  opsRetryDead: operation<[opId: string], boolean>(),
  /** Whatever its status. False when it is gone already. A send becomes a draft. */
  opsDiscardOp: operation<[opId: string], boolean>(),
  /** Undo Send. False when it is too late; after a failure the message leaves too. */
  opsDiscardHeldSend: operation<[opId: string], boolean>(),
  /** For a send whose sender was refused. Answers whether another send has taken its place. */
  recoverSendAsFailure: operation<[opId: string, action: SendAsRecoveryAction], boolean>(),

  /**
   * Changes answer once they are queued, and lists show them from then on. They fail with "GROUP_OP_UNSUPPORTED" for a
   * post of a group mailbox; archiving and moving fail with "SNOOZED_MAIL_IMMOVABLE" for snoozed mail.
   */
  markRead: operation<[change: MessageChange & Readonly<{ isRead: boolean }>], true>(),
  toggleStar: operation<[change: MessageChange & Readonly<{ isStarred: boolean }>], true>(),
  /** These two need the `folderId`. */
  archive: operation<[change: MessageRemoval], RemovalReceipt>(),
  remove: operation<[change: MessageRemoval], RemovalReceipt>(),
  /** Without a `folderId` it goes straight to the server. False when an undo finds nothing to bring back. */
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
  /** A selection skips the posts of group mailboxes. */
  markReadBatch: operation<[batch: BatchChange & Readonly<{ isRead: boolean }>], true>(),
  toggleStarBatch: operation<[batch: BatchChange & Readonly<{ isStarred: boolean }>], true>(),
  /** In these three, items without a `folderId` go straight to the server and have no undo. */
  archiveBatch: operation<[batch: BatchChange], RemovalOutcome>(),
  moveToFolderBatch: operation<[batch: BatchChange & TargetFolder & UndoneMove], BatchOutcome>(),
  deleteBatch: operation<[batch: BatchChange & SourceFolder], RemovalOutcome>(),
  undoRemoval: operation<[request: UndoRemovalRequest], UndoRemovalResult>(),
  /** When nothing offers to undo them any more: mail that has not left yet is missing in the folder to which it moves. */
  sendHeldMoves: operation<[folder: AccountFolder], true>(),
  /** Waits for the server. The new tree comes with `onAccountsUpdated`. */
  createFolder: operation<[folder: NewFolder], Folder>(),

  /**
   * These need the network. A conversation that is snoozed already gets the new time, an ISO time in UTC. Fails with the
   * codes "snoozed_until_in_past" and "snoozed_until_too_far", and for a post of a group mailbox as the changes above.
   */
  snoozeThread: operation<[snooze: SnoozeTarget & Readonly<{ snoozedUntil: string }>], SnoozeRecord>(),
  /** Also succeeds when it was not snoozed. */
  unsnoozeThread: operation<[thread: UnsnoozeRequest], true>(),
  /** Answers a count with the first page, which may wait 15 seconds for its turn unless it is forced. */
  listSnoozed: operation<[query: SnoozedQuery], SnoozedPage>(),
  listSnoozedEmails: operation<[query: SnoozeAccount], SnoozedEmails>(),
  /** From the cache. */
  listResurfaced: operation<[query: Readonly<{ accountId: string }>], readonly ResurfacedThread[]>(),
  /** Whenever the user opens a conversation: whether it has come back need not be known. */
  snoozeAcknowledge: operation<[thread: SnoozeTarget], SnoozeAcknowledgement>(),

  /** Needs the network. Fails when the message offers no way. */
  unsubscribe: operation<[message: MessageRef], UnsubscribeResult>(),

  /** Answers once the text is safe on this device. */
  upsertDraft: operation<[draft: ComposeEmailData], SavedDraft>(),
  deleteDraft: operation<
    [
      draft: MessageRef &
        Readonly<{
          draftId?: string | null
          /** The message goes on elsewhere, so nobody is told that a draft was deleted. */
          isReplaced?: boolean
        }>,
    ],
    true
  >(),
  getPendingDraft: operation<[emailId: string], PendingDraft | null>(),
  clearPendingDraft: operation<[emailId: string], true>(),
  isEmailInOwnDrafts: operation<[query: MessageRef], boolean>(),
  /** The drafts whose newest text has not reached the server. */
  listFailedDraftIds: operation<[account: string | Readonly<{ accountId: string }>], readonly string[]>(),
  uploadAttachment: operation<[file: FileUpload], Readonly<{ storageUrl: string; pageUrl: string | null }>>(),
  uploadInlineImage: operation<[file: FileUpload], Readonly<{ fileWrapperUrl: string }>>(),
  /** For the assistant to read. */
  uploadAgentFile: operation<[file: FileUpload], Readonly<{ fileWrapperUrl: string }>>(),

  /** Asks the user where to. Fails with "cancelled" when they close the dialog. */
  downloadAttachment: operation<
    [file: AttachmentRequest & Readonly<{ openAfter?: boolean }>],
    Readonly<{ path: string }>
  >(),
  /** With the program that the user last chose for such files, else with the system's. */
  openAttachmentExternally: operation<[file: AttachmentRequest], true>(),
  /** Without a choice or a path, with the system's program, also the next time. Fails as above. */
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
  /** Null when there is no way to convert this picture here. */
  convertImageToJpeg: operation<[picture: FileUpload], Readonly<{ jpegBytes: Uint8Array | null }>>(),
  /** Only from the web, and only pictures that a signature can hold. */
  fetchSignatureImage: operation<
    [picture: Readonly<{ url: string }>],
    Readonly<{ bytes: Uint8Array; mimeType: string }>
  >(),

  /** These two answer when the window is there. The first closes with the window that asks. */
  openAttachmentPreviewWindow: operation<[init: AttachmentPreviewInit], true>(),
  /** A conversation that has a window already gets no second one. */
  openEmailDetailWindow: operation<[request: EmailDetailInit & Readonly<{ source: string }>], true>(),
  /** For a window whose message is gone. */
  closeEmailDetailWindow: operation<[], true>(),
  /** For a window that writes no messages itself. */
  requestComposeInMainWindow: operation<[request: ComposeRequest], true>(),
  prepareEmailPrint: operation<[request: EmailPrintRequest], EmailPrintArtifact>(),
  /** Answers when the user has confirmed or cancelled. */
  printEmail: operation<[request: Readonly<{ artifactId: string; jobId: string }>], PrintResult>(),
  /** Asks the user where to. Afterwards the print is gone. */
  saveEmailPdf: operation<[request: Readonly<{ artifactId: string }>], PdfSaveResult>(),
  disposeEmailPrint: operation<[request: Readonly<{ artifactId: string }>], true>(),
  onPrintDialogWait: event<PrintDialogWait>(),

  /** Without a network, as the server last confirmed them. */
  listSignatures: operation<[], SignaturesPayload>(),
  /** Each change needs the network, and answers with all signatures. */
  createSignature: operation<[signature: NewSignature], SignaturesPayload>(),
  updateSignature: operation<[id: string, patch: SignaturePatch], SignaturesPayload>(),
  deleteSignature: operation<[id: string], SignaturesPayload>(),
  setSignatureAccountDefaults: operation<[defaults: SignatureAccountDefaults], SignaturesPayload>(),
  /** These two read what the provider keeps, and store nothing. */
  syncGmailSignatures: operation<[query: Readonly<{ accountId: string }>], ProviderSignatures>(),
  syncOutlookSignatures: operation<[query: Readonly<{ accountId: string }>], ProviderSignatures>(),
  getPromoSignatureSettings: operation<[], PromoSignatureSettings>(),
  /** Fails when the server does not take the change over. */
  updatePromoSignatureSettings: operation<[change: PromoSignatureChange], PromoSignatureSettings>(),

  listMailTemplates: operation<[], MailTemplatesPayload>(),
  /** These three answer with all templates. */
  createMailTemplate: operation<[template: MailTemplateContent], MailTemplatesPayload>(),
  updateMailTemplate: operation<[id: string, patch: Partial<MailTemplateContent>], MailTemplatesPayload>(),
  deleteMailTemplate: operation<[id: string], MailTemplatesPayload>(),
  markMailTemplateUsed: operation<[use: Readonly<{ id: string }>], true>(),

  /** These two read the address book of the cache: the most frequent first, then the most recent. */
  topContacts: operation<[query?: Readonly<{ limit?: number }>], readonly FoundContact[]>(),
  searchContacts: operation<[query: ContactQuery], readonly FoundContact[]>(),
  /** Needs the network. IMAP accounts have no directory. */
  searchContactsRemote: operation<[query: DirectoryQuery], readonly FoundContact[]>(),

  /** In the cache, newest first. */
  search: operation<[search: MailSearch], readonly EmailRow[]>(),
  searchScope: operation<[], Readonly<{ indexedCount: number }>>(),
  ...dezarudForwardTable,
  ...semanticSearchTable,
  ...tidyTable,

  /** The translations come as events, which reach every window. */
  translateStart: operation<[request: MailTranslateRequest], true>(),
  /** No event of the run follows. Safe with any id. */
  translateCancel: operation<[run: Readonly<{ reqId: string }>], true>(),
  onTranslateEvent: event<MailTranslateEvent>(),

  /** As the server keeps them. A change is announced with `onAccountsUpdated`. */
  getNotificationSettings: operation<[], CloudNotificationSettings>(),
  /** Answers the saved mode. */
  setNotificationMode: operation<[mode: MailNotificationMode], MailNotificationMode>(),
  /** Null: the mailbox follows the default mode again. */
  setAccountNotificationMode: operation<
    [accountId: string, mode: MailNotificationMode | null],
    CloudNotificationSettings
  >(),
  setEnhancedNotificationsEnabled: operation<[isEnabled: boolean], CloudNotificationSettings>(),
  /** This device follows the modes of the user again. */
  resetDeviceNotificationSettings: operation<[], CloudNotificationSettings>(),
  listNotificationAccounts: operation<[], readonly Account[]>(),
  /** The one choice for all mailboxes that counts without enhanced notifications. This device keeps it. */
  getLegacyNotificationMode: operation<[], 'all' | 'none'>(),
  setLegacyNotificationMode: operation<[mode: 'all' | 'none'], 'all' | 'none'>(),
  /** The number on the application's icon. */
  getNotificationBadgeCount: operation<[], number>(),
  /** The main window's own unread count, whenever it changes. */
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
