// Creates the mailbox's cache bridge for a queue that runs without a mailbox service.

import { getLogger } from '#main/foundation/logger.ts'
import type { SqliteStorageProxy } from '#main/mail/database/store-proxies.ts'
import { _buildOpsCacheBridge } from '#main/mail/mailbox/cache-bridge/ops-cache-bridge.ts'
import { createSessionState, type MailboxContext } from '#main/mail/mailbox/mailbox-context.ts'
import type { OpsCacheBridge, UnreadCorrectionHooks } from '#main/mail/ops/cache-bridge.ts'
import type { EmailCache } from '#main/mail/sync/cache/email-cache.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailsUpdate } from '#shared/types/mail-events.ts'

type Stores = Readonly<{
  api: EmailApiService
  storage: SqliteStorageProxy
  cache: EmailCache
  accounts: readonly Account[]
}>

export type BridgeCall = readonly [name: string, ...args: unknown[]]

/** Creates the bridge. Its members are looked up at each call, so a test can replace one to delay it or let it fail. */
export const storeOpsCache = ({ api, storage, cache, accounts }: Stores) => {
  const refreshes: Readonly<{ accountId: string; folderId: string | null }>[] = []
  /** The calls of members that are only recorded here: changes of unread counts, and what follows "Mark all read". */
  const calls: BridgeCall[] = []
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args])
  const { hooks, heldCommits } = serialUnreadHooks(note)
  /** The parts of a mailbox that the members need. */
  const mailbox = {
    ...createSessionState(),
    userId: 'user',
    storage,
    cache,
    accounts: new Map(accounts.map(account => [account.id, account])),
    api,
    now: Date.now,
    isSendByDraftRevisionEnabled: () => false,
    log: getLogger('main'),
    sendToRenderers(_namespace, event, update) {
      if (event !== 'onEmailsUpdated') return
      const { accountId, folderId } = update as EmailsUpdate
      refreshes.push({ accountId, folderId })
    },
  } satisfies Partial<MailboxContext> as unknown as MailboxContext

  const bridge: Writable<OpsCacheBridge> = {
    ..._buildOpsCacheBridge(mailbox),
    unreadCorrections: hooks,
    repairFolderReadOnFuse: async (...args) => note('repairFolderReadOnFuse')(...args),
    onFolderReadConfirmed: note('onFolderReadConfirmed'),
  }
  return { bridge, refreshes, bridgeCalls: calls, heldCommits }
}

type Writable<Record> = { -readonly [Name in keyof Record]: Record[Name] }

/** Runs the writes one after another, as the mailbox does, and only records the changes of unread counts. */
const serialUnreadHooks = (note: (name: string) => (...args: unknown[]) => void) => {
  const heldCommits = new Set<string>()
  let tail: Promise<unknown> = Promise.resolve()
  const inLine = <Result>(write: () => Promise<Result>): Promise<Result> => {
    const written = tail.then(write)
    tail = Promise.allSettled([written])
    return written
  }
  const hooks: UnreadCorrectionHooks = {
    holdCommit: opId => void heldCommits.add(opId),
    releaseCommit: opId => void heldCommits.delete(opId),
    isCommitHeld: opId => heldCommits.has(opId),
    fenceRawWrite: inLine,
    trackCommit({ commit, onCommitted: _, ...tracked }) {
      note('trackCommit')(tracked)
      return inLine(commit)
    },
    trackOptimisticWrite({ write, ...tracked }) {
      note('trackOptimisticWrite')(tracked)
      return inLine(write)
    },
    recordRetiredRemoval: async removal => note('recordRetiredRemoval')(removal),
    settleRetiredRemoval: note('settleRetiredRemoval'),
    recordUndoRestore: note('recordUndoRestore'),
  }
  return { hooks, heldCommits }
}
