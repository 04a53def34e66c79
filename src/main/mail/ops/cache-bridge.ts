// All that the queue reads from the local cache and writes into it. The mailbox service provides it; a member that
// writes fails once its account has been removed or the mailbox closed.

import type { WriteTiming } from '#main/mail-api/actions/write-timing.ts'
import type { SendResult } from '#main/mail-api/sending/send.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import type {
  ComposeEmailData,
  PendingDraftPayload,
  ReconciledAttachment,
  SavedAttachment,
  UnsavedVersions,
} from '#shared/types/compose.ts'
import type { UnreadChange } from '#shared/types/op-queue.ts'
import type { AccountLease } from '../sync/cache/account-leases.ts'
import type { MovedEmail } from './dispatch/dispatch-result.ts'

/** Mail whose unread state a change concerns: the listed messages, and the whole conversation when one is named. */
export type UnreadTarget = Readonly<{
  accountId: string
  emailIds: readonly string[]
  threadId: string | null
}>

type TrackedCommit = Readonly<{
  opId: string
  target: UnreadTarget
  /** The ids that the messages have after a move. */
  afterExtraIds?: readonly string[]
  timing?: WriteTiming
  commit(): Promise<void>
  onCommitted?(outcome: Readonly<{ rawChanged: boolean; booked: number }>): void
}>

type RetiredRemoval = Readonly<{
  removalOpId: string
  sourceFolderId: string | null
  targetFolderIds: readonly string[]
  reverses: readonly Readonly<{ opId: string; target: UnreadTarget }>[]
}>

/** Keeps the unread counts of folders right between a change and the next count of the server. */
export type UnreadCorrectionHooks = Readonly<{
  /** Makes reads of the counts wait until the hold is released. */
  holdCommit(opId: string, accountId: string): void
  releaseCommit(opId: string): void
  trackCommit(commit: TrackedCommit): Promise<void>
  trackOptimisticWrite(
    write: Readonly<{ opId: string; target: UnreadTarget; write(): Promise<void> }>,
  ): Promise<void>
  isCommitHeld(opId: string): boolean
  /** Runs a write in turn with the tracked ones, but books nothing. */
  fenceRawWrite<Result>(write: () => Promise<Result>): Promise<Result>
  recordRetiredRemoval(removal: RetiredRemoval): Promise<void>
  settleRetiredRemoval(opId: string, outcome: 'ok' | 'gone' | 'failed', timing?: WriteTiming): void
  recordUndoRestore(restore: Readonly<{ opId: string; delta: readonly UnreadChange[] }>): void
}>

type Reads = Readonly<{
  captureAccountLease(accountId: string): AccountLease
  /**
   * Captures the leases of all accounts. The returned function is false for one that was not registered at the call.
   */
  captureAccountLeaseSnapshot(): (accountId: string) => boolean
  resolveAccountEmail(accountId: string): string | null
  resolveWellKnownFolderId(accountId: string, key: FolderKey): string | null
  /** Leaves out unread mail that has come after `seenUpTo`. */
  listThreadActionMemberIds(
    accountId: string,
    threadId: string,
    folderId: string,
    seenUpTo?: number,
  ): Promise<readonly string[]>
  listThreadMembersInFolder(
    accountId: string,
    threadId: string,
    folderId: string,
    limit?: number,
  ): Promise<readonly string[]>
  /** Lists the members in all folders. */
  listThreadMemberIds(accountId: string, threadId: string): Promise<readonly string[]>
  /** Leaves out the members that a waiting change takes out of the folder. */
  listShownThreadMembers: Reads['listThreadMembersInFolder']
  listFolderIdsForEmails(
    accountId: string,
    emailIds: readonly string[],
  ): Promise<ReadonlyMap<string, readonly string[]>>
  /** Selects the messages that had no label when the server last reported them. */
  listUnlabelledEmails(emailIds: readonly string[]): Promise<readonly string[]>
  countFolderReadResidual(accountId: string, folderId: string): Promise<number>
  hasSnoozes(accountId: string): Promise<boolean>
  isSnoozeHidden(
    accountId: string,
    reference: Readonly<{ threadId?: string; emailId?: string }>,
  ): Promise<boolean>
  readMessageId(emailId: string): Promise<string | undefined>
  /** Whether the change feed has named the message in a run that began after `sinceMs`. */
  hasFeedNewsSince(emailId: string, sinceMs: number): boolean
  isSendConfirmed(emailId: string): Promise<boolean>
  /** Whether the message is a draft that no list shows, because it is about to leave. */
  isHiddenDraft(emailId: string): Promise<boolean>
  readServerDraftId(emailId: string, accountId: string): Promise<string | null>
  /**
   * Returns digests of what the draft has held since its last upload, with the text of `sent`, which was never saved.
   * Null when no version waits for its server.
   */
  readUnsavedVersions(emailId: string, sent?: ComposeEmailData): Promise<UnsavedVersions | null>
  /** Returns the same for a draft that the user throws away. Null when its text is not known here. */
  readDiscardedVersions(emailId: string): Promise<UnsavedVersions | null>
}>

type MessageWrites = Readonly<{
  applyLocalReadUpdate(emailId: string, accountId: string, isRead: boolean): Promise<void>
  applyLocalStarUpdate(emailId: string, accountId: string, isStarred: boolean): Promise<void>
  removeEmailFromFolder(emailId: string, accountId: string, folderId: string): Promise<void>
  hardDeleteEmail(emailId: string, accountId: string): Promise<void>
  removeThreadFromFolder(threadId: string, accountId: string, folderId: string): Promise<void>
  /** Takes the message out of the inbox alone. Unless it was sent or thrown away, it then lies in the archive. */
  archiveGmailEmail(emailId: string, accountId: string): Promise<void>
  /** Brings the message back into the inbox, where it keeps the user's labels. */
  returnGmailEmail(emailId: string, accountId: string): Promise<void>
  relocateEmailToFolder(
    emailId: string,
    accountId: string,
    targetFolderId: string,
    providerEmailId?: string,
  ): Promise<void>
  relocateThreadToFolder(
    threadId: string,
    accountId: string,
    targetFolderId: string,
    sourceFolderId?: string,
    movedEmails?: Readonly<Record<string, MovedEmail>>,
  ): Promise<void>
  /**
   * Puts the snoozes into effect again after mail was put back into the inbox: the mail is hidden, or stands on top.
   * Never fails.
   */
  reassertSnoozes(accountId: string): Promise<void>
  /**
   * Reads a folder again whose "Mark all read" nothing has confirmed in time. Fails without a network: the folder would
   * look unread until that is back.
   */
  repairFolderReadOnFuse(accountId: string, folderId: string): Promise<void>
  onFolderReadConfirmed(accountId: string, folderId: string): void
  /** Reports that a server has refused a change by which a to-do was done, with the time of the change. */
  onTodoChangeRefused(todoId: string, changedAtMs: number): void
  /** Null refreshes all folders of the account. */
  emitFolderRefresh(accountId: string, folderId: string | null): void
}>

type DraftWrites = Readonly<{
  applyLocalDraftWrite(data: ComposeEmailData, emailId: string, draftId: string | null): Promise<void>
  applyDraftUpsertResult(
    oldEmailId: string,
    newEmailId: string,
    accountId: string,
    draftId: string,
    attachments: readonly ReconciledAttachment[] | undefined,
    isForward: boolean,
    clientSentAttachments: boolean,
    savedAttachments: readonly SavedAttachment[],
  ): Promise<void>
  markDraftSyncFailed(emailId: string, accountId: string): Promise<void>
  removeDraft(emailId: string, accountId: string): Promise<void>
  setDraftState(emailId: string, accountId: string, state: 'sending' | 'send_failed' | null): Promise<void>
  /** Hides the draft as being sent. True when it is hidden now. */
  markSendingIfEligible(emailId: string, accountId: string): Promise<boolean>
  clearSendingMark(emailId: string, accountId: string): Promise<void>
  clearSendFailedMark(emailId: string, accountId: string): Promise<void>
  rekeyDraftRowForSend(
    oldEmailId: string,
    newEmailId: string,
    accountId: string,
    draftId: string,
  ): Promise<void>
  /**
   * Puts the text of a send back into its draft, unless that was edited after `enqueuedAt`. `formerTexts` are digests
   * of what the draft held until then.
   */
  restoreDraftContentFromSend(
    data: ComposeEmailData,
    emailId: string,
    enqueuedAt: number,
    formerTexts: readonly string[],
  ): Promise<void>
  /** Returns the text that only this device has of a draft. Null while its save is under way. */
  readUnsavedDraft(emailId: string): Promise<PendingDraftPayload | null>
  /** Looks for a Sent copy. One with the draft's id replaces the draft. */
  expectSentCopy(accountId: string): Promise<void>
  /** Ends the draft of a message that has left. `isWanted` is asked once the saves of the draft have ended. */
  completeSendSuccess(
    data: ComposeEmailData,
    result: SendResult,
    isWanted?: () => Promise<boolean>,
  ): Promise<void>
  completeGroupReplySuccess(data: ComposeEmailData): Promise<void>
}>

export type OpsCacheBridge = Reads &
  MessageWrites &
  DraftWrites &
  Readonly<{ unreadCorrections?: UnreadCorrectionHooks }>
