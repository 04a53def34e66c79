import type { UnifiedCategorySettings } from '#shared/types/category-settings.ts'
import type {
  AccountsUpdate,
  EmailsUpdate,
  FolderSyncEnd,
  FolderSyncStart,
  ProviderHealthSnapshot,
} from '#shared/types/mail-events.ts'
import type { OauthReturn } from '#shared/types/oauth-return.ts'
import type {
  DraftSyncState,
  NetworkState,
  OpsDrainSuccess,
  OpsDrainSummary,
  OpsQueueSummary,
  OpsReauthNotice,
  OpsReductionHint,
} from '#shared/types/op-queue.ts'
import { event, operation } from './table.ts'

/** The mailboxes of the signed-in user. */
export const mailTable = {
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

  onOpsQueueChanged: event<OpsQueueSummary>(),
  onOpsDrainErrors: event<OpsDrainSummary>(),
  onOpsDrainSuccess: event<OpsDrainSuccess>(),
  onOpsReauthNeeded: event<OpsReauthNotice>(),
  onOpsReductionMerged: event<OpsReductionHint>(),
  onOpsNetworkStateChanged: event<Readonly<{ state: NetworkState }>>(),
  onDraftSyncState: event<DraftSyncState>(),
} as const
