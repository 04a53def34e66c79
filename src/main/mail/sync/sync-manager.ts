// Keeps the local mail database in step with the mail servers. One instance serves one open mailbox; its operations
// lie in files by subject and share its state.

import { cleanup } from './cache-cleanup.ts'
import { _hardDeleteEmail, notifyUnmappedFromFolder } from './hard-delete.ts'
import { markFolderDueNow } from './outlook/due-folders.ts'
import { clearUnsnoozeGuard, noteUnsnoozed } from './snooze-events.ts'
import { createSyncContext, type SyncCollaborators } from './sync-context.ts'
import { requestReconcile } from './sync-events.ts'
import { hydrate, removeAccount } from './sync-state.ts'
import type {
  AccountLease,
  AccountSnapshot,
  OfflineSyncState,
  ReconcileReason,
  SyncContext,
  SyncEvents,
  SyncHooks,
  SyncListener,
  SyncResult,
  UpdateFolderOptions,
} from './sync-types.ts'
import { updateFolder } from './update-folder.ts'

export class SyncManager {
  /** For the services that use the engine's operations directly, such as the cache repair. */
  readonly context: SyncContext

  constructor(collaborators: SyncCollaborators) {
    this.context = createSyncContext(collaborators)
  }

  get state(): Readonly<OfflineSyncState> {
    return this.context.state
  }

  get mailboxAccounts(): readonly AccountSnapshot[] {
    return this.context.mailboxAccounts
  }

  setMailboxAccounts(accounts: readonly AccountSnapshot[]): void {
    this.context.mailboxAccounts = accounts
  }

  captureAccountLease(accountId: string): AccountLease {
    return this.context.cache.captureAccountLease(accountId)
  }

  updateFolder(accountId: string, folderId: string, options?: UpdateFolderOptions): Promise<SyncResult> {
    return updateFolder(this.context, accountId, folderId, options)
  }

  hydrate(): Promise<void> {
    return hydrate(this.context)
  }

  removeAccount(accountId: string): void {
    removeAccount(this.context, accountId)
  }

  cleanup(options?: Readonly<{ isOffline?: boolean }>): Promise<Readonly<{ deleted: number }>> {
    return cleanup(this.context, options)
  }

  hardDeleteEmail(emailId: string, accountId: string | null): Promise<void> {
    return _hardDeleteEmail(this.context, emailId, accountId)
  }

  notifyUnmappedFromFolder(emailId: string, accountId: string, folderId: string): void {
    notifyUnmappedFromFolder(this.context, emailId, accountId, folderId)
  }

  noteUnsnoozed(accountId: string, threadId: string): void {
    noteUnsnoozed(this.context, accountId, threadId)
  }

  clearUnsnoozeGuard(accountId: string, threadId: string): void {
    clearUnsnoozeGuard(this.context, accountId, threadId)
  }

  markFolderDueNow(accountId: string, wellKnownKey: string): void {
    markFolderDueNow(this.context, accountId, wellKnownKey)
  }

  /** They were the network's, and it is back: the next update of an IMAP folder need not wait. */
  forgetImapFailures(): void {
    this.context.imapRetry.clear()
    for (const run of this.context.updateFolderInFlight.values()) this.context.cutOffRuns.add(run)
  }

  requestReconcile(accountId: string, reason: ReconcileReason): void {
    requestReconcile(this.context, accountId, reason)
  }

  on<Name extends keyof SyncEvents>(name: Name, listener: SyncListener<Name>): void {
    this.#setListeners(name, [...(this.context.listeners[name] ?? []), listener])
  }

  off<Name extends keyof SyncEvents>(name: Name, listener: SyncListener<Name>): void {
    this.#setListeners(name, this.context.listeners[name]?.filter(other => other !== listener) ?? [])
  }

  /** Answers the function that takes the hook out again, unless another has replaced it by then. */
  installHook<Name extends keyof SyncHooks>(name: Name, hook: NonNullable<SyncHooks[Name]>): () => void {
    const { hooks } = this.context
    hooks[name] = hook
    return () => {
      if (hooks[name] === hook) delete hooks[name]
    }
  }

  /** Runs that are still on their way end at their next write, and nobody hears of them. */
  destroy(): void {
    this.context.closing.abort()
    this.context.listeners = {}
    this.context.hooks = {}
  }

  #setListeners<Name extends keyof SyncEvents>(name: Name, listeners: readonly SyncListener<Name>[]): void {
    this.context.listeners = { ...this.context.listeners, [name]: listeners }
  }
}
