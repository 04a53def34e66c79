// A small cache bridge for the queue over the real mail store.

import type { SqliteStorageProxy } from '#main/mail/database/store-proxies.ts'
import type { OpsCacheBridge, UnreadCorrectionHooks } from '#main/mail/ops/cache-bridge.ts'
import type { EmailCache } from '#main/mail/sync/cache/email-cache.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { findFolderByKey } from '#shared/mail/folder-tree.ts'
import type { Account } from '#shared/types/account.ts'
import { storeDraftMembers } from './store-draft-members.ts'

/**
 * Carries the queue's changes through to the store and the cache, and records the rest for the
 * test to read. Changes to messages and threads first check that the account is still there.
 * Relocations then add an entry to the list of refreshes. Bookings of unread counts go to the list
 * of calls, while the writes that come with them run one after another on a shared chain. The
 * returned lists and the set of held commits are live, so they go on filling while the test looks
 * at them.
 */
type Stores = Readonly<{ storage: SqliteStorageProxy; cache: EmailCache; accounts: readonly Account[] }>

export type BridgeCall = readonly [name: string, ...args: unknown[]]

/** The members are looked up at each call, so a test may replace one to hold it up or let it fail. */
export const storeOpsCache = ({ storage, cache, accounts }: Stores) => {
  const refreshes: Readonly<{ accountId: string; folderId: string | null }>[] = []
  /** Of the members that have nothing behind them here: the bookings of unread counts, and the follow-ups of a folder read. */
  const calls: BridgeCall[] = []
  // Makes a recorder for one name: `note('trackCommit')(tracked)` adds `['trackCommit', tracked]`
  // to the calls.
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args])
  const findAccount = (accountId: string) => accounts.find(({ id }) => id === accountId)
  const emitFolderRefresh = (accountId: string, folderId: string | null) =>
    void refreshes.push({ accountId, folderId })
  const write = async (accountId: string, change: () => Promise<unknown>): Promise<void> => {
    // The change comes as a function so that it cannot start before this check. For a removed
    // account the promise rejects and the store is left untouched.
    if (cache.isAccountRemoved(accountId)) throw new Error('Account cache lease expired')
    await change()
  }
  const { hooks, heldCommits } = serialUnreadHooks(note)

  const members: Partial<OpsCacheBridge> = {
    unreadCorrections: hooks,
    captureAccountLease: cache.captureAccountLease,
    captureAccountLeaseSnapshot() {
      // Takes the leases of all accounts now, and asks them later. An account that was not in the
      // list has no lease, and the answer for it is false.
      const leases = new Map(accounts.map(({ id }) => [id, cache.captureAccountLease(id)]))
      return accountId => leases.get(accountId)?.() ?? false
    },
    resolveAccountEmail: accountId => findAccount(accountId)?.email ?? null,
    resolveWellKnownFolderId: (accountId, key) => findFolderByKey(findAccount(accountId), key)?.id ?? null,
    listThreadActionMemberIds: storage.listThreadActionMemberIds,
    listThreadMembersInFolder: storage.listThreadMembersInFolder,
    listFolderIdsForEmails: storage.listFolderIdsForEmails,
    countFolderReadResidual: storage.countFolderReadResidual,
    // A thread ID takes precedence, and the email ID is looked at only without one.
    isSnoozeHidden: (accountId, { threadId, emailId = '' }) =>
      threadId ? storage.isThreadSnoozed(accountId, threadId) : storage.isSnoozedByEmail(accountId, emailId),

    applyLocalReadUpdate: (emailId, accountId, isRead) =>
      write(accountId, () => cache.updateEmailMetadata(emailId, { isRead })),
    applyLocalStarUpdate: (emailId, accountId, isStarred) =>
      write(accountId, () => cache.updateEmailMetadata(emailId, { isStarred })),
    removeEmailFromFolder: (emailId, accountId, folderId) =>
      write(accountId, () => storage.removeEmailFromFolder(emailId, accountId, folderId)),
    hardDeleteEmail: (emailId, accountId) => write(accountId, () => storage.deleteEmail(emailId)),
    removeThreadFromFolder: (threadId, accountId, folderId) =>
      write(accountId, () => storage.removeThreadFromFolder(threadId, accountId, folderId)),
    relocateEmailToFolder: (emailId, accountId, folderId, newId) =>
      write(accountId, async () => {
        // If the row has gone, nothing is moved and no refresh is recorded.
        if (!(await storage.getEmail(emailId))) return
        // Outside IMAP, or without a new ID, the row keeps its ID and its folders are replaced by
        // the target alone. An IMAP move with a new ID has to rekey the row, and if the store does
        // not confirm that, the row under the old ID is deleted.
        if (!newId || !isImapAccountId(accountId))
          await storage.setEmailFolders(emailId, accountId, [folderId])
        else if (!(await storage.confirmImapMove(emailId, newId, accountId, folderId)))
          await storage.deleteEmail(emailId)
        emitFolderRefresh(accountId, folderId)
      }),
    relocateThreadToFolder: (threadId, accountId, folderId, sourceFolderId, moved) =>
      write(accountId, async () => {
        await storage.relocateThreadToFolder(threadId, accountId, folderId, sourceFolderId, moved)
        // Comes after the awaited write, so a relocation that fails records no refresh.
        emitFolderRefresh(accountId, folderId)
      }),
    // The wrapper is async because this member must return a promise, while the recorder returns
    // nothing.
    repairFolderReadOnFuse: async (...args) => note('repairFolderReadOnFuse')(...args),
    onFolderReadConfirmed: note('onFolderReadConfirmed'),
    emitFolderRefresh,

    ...storeDraftMembers(
      storage,
      accountId => findFolderByKey(findAccount(accountId), 'drafts')?.id ?? 'DRAFT',
    ),
    // Unlike the other draft members, this one goes through the check for a removed account.
    removeDraft: (emailId, accountId) => write(accountId, () => cache.removeDraft(emailId)),
  }
  // The cast hides that the bridge is partial: a member that is not listed above is undefined when
  // the queue calls it.
  return { bridge: members as Writable<OpsCacheBridge>, refreshes, bridgeCalls: calls, heldCommits }
}

/**
 * Takes `readonly` off each member, so that a test can assign its own.
 */
type Writable<Record> = { -readonly [Name in keyof Record]: Record[Name] }

/** Runs the writes on one chain, as the mailbox does, and only notes what would be booked. */
const serialUnreadHooks = (note: (name: string) => (...args: unknown[]) => void) => {
  const heldCommits = new Set<string>()
  let tail: Promise<unknown> = Promise.resolve()
  // Queues a write behind the earlier ones and hands its own result or failure to the caller. A
  // write must not await another one queued here, because the second would wait for the first to
  // end.
  const inLine = <Result>(write: () => Promise<Result>): Promise<Result> => {
    const written = tail.then(write)
    // `allSettled` does not reject. If one write fails, its caller sees the error, and the next
    // write still gets its turn.
    tail = Promise.allSettled([written])
    return written
  }
  const hooks: UnreadCorrectionHooks = {
    holdCommit: opId => void heldCommits.add(opId),
    releaseCommit: opId => void heldCommits.delete(opId),
    isCommitHeld: opId => heldCommits.has(opId),
    fenceRawWrite: inLine,
    // The functions are taken out, so the note holds only the data of the booking. `onCommitted`
    // is not called here.
    trackCommit({ commit, onCommitted: _, ...tracked }) {
      note('trackCommit')(tracked)
      return inLine(commit)
    },
    trackOptimisticWrite({ write, ...tracked }) {
      // The note is made at once, even if the write still has to wait for its turn.
      note('trackOptimisticWrite')(tracked)
      return inLine(write)
    },
    recordRetiredRemoval: async removal => note('recordRetiredRemoval')(removal),
    settleRetiredRemoval: note('settleRetiredRemoval'),
    recordUndoRestore: note('recordUndoRestore'),
  }
  return { hooks, heldCommits }
}
