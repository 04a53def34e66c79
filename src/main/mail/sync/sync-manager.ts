// Keeps the local mail database in step with the mail servers. One instance serves one open mailbox; its operations
// lie in files by subject and share its state.

import { bindContext } from '#shared/bind-context.ts'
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
  SyncEvents,
  SyncHooks,
  SyncListener,
} from './sync-types.ts'
import { updateFolder } from './update-folder.ts'

export type SyncManager = ReturnType<typeof createSyncManager>

export const createSyncManager = (collaborators: SyncCollaborators) => {
  const context = createSyncContext(collaborators)
  const setListeners = <Name extends keyof SyncEvents>(
    name: Name,
    listeners: readonly SyncListener<Name>[],
  ): void => {
    context.listeners = { ...context.listeners, [name]: listeners }
  }

  return {
    /** For the services that use the engine's operations directly, such as the cache repair. */
    context,

    ...bindContext(context, {
      updateFolder,
      hydrate,
      removeAccount,
      cleanup,
      hardDeleteEmail: _hardDeleteEmail,
      notifyUnmappedFromFolder,
      noteUnsnoozed,
      clearUnsnoozeGuard,
      markFolderDueNow,
      requestReconcile,
    }),

    get state(): Readonly<OfflineSyncState> {
      return context.state
    },

    get mailboxAccounts(): readonly AccountSnapshot[] {
      return context.mailboxAccounts
    },

    setMailboxAccounts(accounts: readonly AccountSnapshot[]): void {
      context.mailboxAccounts = accounts
    },

    captureAccountLease: (accountId: string): AccountLease => context.cache.captureAccountLease(accountId),

    /** Lets the next update of an IMAP folder begin without a wait: the failures were the network's, and it is back. */
    forgetImapFailures(): void {
      context.imapRetry.clear()
      for (const run of context.updateFolderInFlight.values()) context.cutOffRuns.add(run)
    },

    on<Name extends keyof SyncEvents>(name: Name, listener: SyncListener<Name>): void {
      setListeners(name, [...(context.listeners[name] ?? []), listener])
    },

    off<Name extends keyof SyncEvents>(name: Name, listener: SyncListener<Name>): void {
      setListeners(name, context.listeners[name]?.filter(other => other !== listener) ?? [])
    },

    /** Returns the function that removes the hook, unless another has replaced it by then. */
    installHook<Name extends keyof SyncHooks>(name: Name, hook: NonNullable<SyncHooks[Name]>): () => void {
      const { hooks } = context
      hooks[name] = hook
      return () => {
        if (hooks[name] === hook) delete hooks[name]
      }
    },

    /**
     * Ends the engine. Runs that are still on their way end at their next write, and their results are not reported.
     */
    destroy(): void {
      context.closing.abort()
      context.listeners = {}
      context.hooks = {}
    },
  }
}
