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

/** The listed messages, and all of the conversation when one is named. */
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
  /** Reads of the counts wait until the hold is released. */
  holdCommit(opId: string, accountId: string): void
  releaseCommit(opId: string): void
  trackCommit(commit: TrackedCommit): Promise<void>
  trackOptimisticWrite(
    write: Readonly<{ opId: string; target: UnreadTarget; write(): Promise<void> }>,
  ): Promise<void>
  isCommitHeld(opId: string): boolean
  /** Runs in line with the tracked writes, and books nothing. */
  fenceRawWrite<Result>(write: () => Promise<Result>): Promise<Result>
  recordRetiredRemoval(removal: RetiredRemoval): Promise<void>
  settleRetiredRemoval(opId: string, outcome: 'ok' | 'gone' | 'failed', timing?: WriteTiming): void
  recordUndoRestore(restore: Readonly<{ opId: string; delta: readonly UnreadChange[] }>): void
}>

type Reads = Readonly<{
  captureAccountLease(accountId: string): AccountLease
  /** False for an account that is not registered now. */
  captureAccountLeaseSnapshot(): (accountId: string) => boolean
  resolveAccountEmail(accountId: string): string | null
  resolveWellKnownFolderId(accountId: string, key: FolderKey): string | null
  /** Without unread mail that has come after `seenUpTo`. */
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
  /** In all folders. */
  listThreadMemberIds(accountId: string, threadId: string): Promise<readonly string[]>
  /** Without those that a waiting change takes out of the folder. */
  listShownThreadMembers: Reads['listThreadMembersInFolder']
  listFolderIdsForEmails(
    accountId: string,
    emailIds: readonly string[],
  ): Promise<ReadonlyMap<string, readonly string[]>>
  /** Those that the server has last told without any label. */
  listUnlabelledEmails(emailIds: readonly string[]): Promise<readonly string[]>
  countFolderReadResidual(accountId: string, folderId: string): Promise<number>
  hasSnoozes(accountId: string): Promise<boolean>
  isSnoozeHidden(
    accountId: string,
    reference: Readonly<{ threadId?: string; emailId?: string }>,
  ): Promise<boolean>
  readMessageId(emailId: string): Promise<string | undefined>
  /** Whether the change feed has told of the message in a run that began later. */
  hasFeedNewsSince(emailId: string, sinceMs: number): boolean
  isSendConfirmed(emailId: string): Promise<boolean>
  /** Whether it is a draft that shows in no list, because its message is to leave. */
  isHiddenDraft(emailId: string): Promise<boolean>
  readServerDraftId(emailId: string, accountId: string): Promise<string | null>
  /** With the text of `sent`, which is no save. Null when no version of the draft waits for its server. */
  readUnsavedVersions(emailId: string, sent?: ComposeEmailData): Promise<UnsavedVersions | null>
  /** What the user throws away with the draft. Null when its text is not known here. */
  readDiscardedVersions(emailId: string): Promise<UnsavedVersions | null>
}>

type MessageWrites = Readonly<{
  applyLocalReadUpdate(emailId: string, accountId: string, isRead: boolean): Promise<void>
  applyLocalStarUpdate(emailId: string, accountId: string, isStarred: boolean): Promise<void>
  removeEmailFromFolder(emailId: string, accountId: string, folderId: string): Promise<void>
  hardDeleteEmail(emailId: string, accountId: string): Promise<void>
  removeThreadFromFolder(threadId: string, accountId: string, folderId: string): Promise<void>
  /** Takes it out of the inbox alone. Unless it was sent or thrown away, it then lies in the archive. */
  archiveGmailEmail(emailId: string, accountId: string): Promise<void>
  /** Brings it back into the inbox, where it keeps the user's labels. */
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
  /** After mail was put back into the inbox: it is hidden, or stands on top, as its snooze has it. Never fails. */
  reassertSnoozes(accountId: string): Promise<void>
  /** Fails without a network: the folder would look unread until that is back. */
  repairFolderReadOnFuse(accountId: string, folderId: string): Promise<void>
  onFolderReadConfirmed(accountId: string, folderId: string): void
  /** The to-do counted as done with a change of its mail, made at that time. */
  onTodoChangeRefused(todoId: string, changedAtMs: number): void
  /** Without a folder, the whole account. */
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
  /** True when the draft is now hidden as being sent. */
  markSendingIfEligible(emailId: string, accountId: string): Promise<boolean>
  clearSendingMark(emailId: string, accountId: string): Promise<void>
  clearSendFailedMark(emailId: string, accountId: string): Promise<void>
  rekeyDraftRowForSend(
    oldEmailId: string,
    newEmailId: string,
    accountId: string,
    draftId: string,
  ): Promise<void>
  /** Leaves a draft alone that was edited after `enqueuedAt`. `formerTexts` are digests of what it held until then. */
  restoreDraftContentFromSend(
    data: ComposeEmailData,
    emailId: string,
    enqueuedAt: number,
    formerTexts: readonly string[],
  ): Promise<void>
  /** What only this device has of a draft, unless its save is under way. */
  readUnsavedDraft(emailId: string): Promise<PendingDraftPayload | null>
  /** Looks for a Sent copy. One with the draft's id takes its place. */
  expectSentCopy(accountId: string): Promise<void>
  /** `isWanted` is asked once the saves of the draft have ended. */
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
