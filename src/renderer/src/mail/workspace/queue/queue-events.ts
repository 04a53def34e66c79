// Receives the pushes of the change queue once for the whole mail screen, and passes them on to its parts.

import { toRefs } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { messageOf } from '#shared/outside-values.ts'
import type {
  DraftSyncState,
  OpsDrainSuccess,
  OpsDrainSummary,
  OpsQueueSummary,
  OpsReauthNotice,
  OpsReductionHint,
} from '#shared/types/op-queue.ts'

/**
 * The maps are replaced and not changed in place, so a reader that holds an earlier map keeps an
 * unchanged snapshot.
 */
type QueueState = {
  /** Accounts whose queues have stopped until the user signs in to them again. */
  accountsNeedingReauth: ReadonlyMap<string, OpsReauthNotice>
  /**
   * The latest summary from `onOpsDrainErrors` for each account. A later success does not remove
   * the entry.
   */
  lastDrainByAccount: ReadonlyMap<string, OpsDrainSummary>
  lastReduction: OpsReductionHint | null
  pendingCount: number
  deadCount: number
}

const log = getLogger('OfflineStatus')

/** Subscriptions and listeners end with the calling scope, and at sign-out. */
export const useOfflineStatus = () => {
  const user = useUserScope()
  const state = user.state<QueueState>(() => ({
    accountsNeedingReauth: new Map(),
    lastDrainByAccount: new Map(),
    lastReduction: null,
    pendingCount: 0,
    deadCount: 0,
  }))
  // These sets belong to one call of `useOfflineStatus`, so a listener added through one result is
  // not called through another.
  const reauths = createListeners<OpsReauthNotice>()
  const failures = createListeners<OpsDrainSummary>()
  const successes = createListeners<OpsDrainSuccess>()
  const draftSyncs = createListeners<DraftSyncState>()
  const reductions = createListeners<OpsReductionHint>()
  // Without this, listeners of the user who signs out would get the pushes for the next one.
  user.onSignOut(() => {
    for (const listeners of [reauths, failures, successes, draftSyncs, reductions]) listeners.clear()
  })

  const onReauth = (notice: OpsReauthNotice): void => {
    // The state changes before the listeners run, so a listener that reads it finds the new
    // notice. A second notice for the same account replaces the first.
    state.accountsNeedingReauth = new Map(state.accountsNeedingReauth).set(notice.accountId, notice)
    reauths.call(notice)
  }
  const onFailures = (summary: OpsDrainSummary): void => {
    state.lastDrainByAccount = new Map(state.lastDrainByAccount).set(summary.accountId, summary)
    failures.call(summary)
  }
  const onReduction = (hint: OpsReductionHint): void => {
    state.lastReduction = hint
    reductions.call(hint)
  }
  let hasCounts = false
  const setCounts = ({ pending, dead }: OpsQueueSummary): void => {
    hasCounts = true
    state.pendingCount = pending
    state.deadCount = dead
  }

  user.listen(main => main.mail?.onOpsReauthNeeded(onReauth))
  user.listen(main => main.mail?.onOpsDrainErrors(onFailures))
  // `call` can be passed on as a bare function because it uses the set from its closure and not
  // `this`.
  user.listen(main => main.mail?.onOpsDrainSuccess(successes.call))
  user.listen(main => main.mail?.onDraftSyncState(draftSyncs.call))
  user.listen(main => main.mail?.onOpsReductionMerged(onReduction))
  // Subscribed before the request below, so a push during the wait sets `hasCounts`. If the push
  // says 3 pending and the answer then says 5, the count stays 3.
  user.listen(main => main.mail?.onOpsQueueChanged(setCounts))

  // Taken before the wait, so that an answer arriving after a sign-out is not written into the
  // counts of the next user.
  const isSameUser = user.fence()
  void callMain(main => main.mail?.opsQueueSummary()).then(answer => {
    // A push that has come meanwhile is newer than this answer.
    if (answer.success && isSameUser() && !hasCounts) setCounts(answer.data)
  })

  return {
    ...toRefs(state),
    clearReauth(accountId: string): void {
      const others = new Map(state.accountsNeedingReauth)
      // The copy is stored only if the account was in it. Clearing an unknown account keeps the
      // same map and triggers no watchers.
      if (others.delete(accountId)) state.accountsNeedingReauth = others
    },
    /** The next five add a listener, and return a function that removes it. */
    onReauthNeeded: reauths.add,
    onDrainErrors: failures.add,
    onDrainSuccess: successes.add,
    onDraftSyncState: draftSyncs.add,
    onReductionMerged: reductions.add,
  }
}

const createListeners = <Payload>() => {
  // As a set, it calls a function that was added twice only once, and one removal ends both
  // additions.
  const listeners = new Set<(payload: Payload) => void>()
  return {
    add(listener: (payload: Payload) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    call(payload: Payload): void {
      // Walks a copy: a listener added during the call waits for the next payload, and one removed
      // during it still gets this one.
      for (const listener of [...listeners]) {
        try {
          listener(payload)
        } catch (error) {
          log.warn(`[OfflineStatus] listener failed reason:${messageOf(error)}`)
        }
      }
    },
    clear: (): void => listeners.clear(),
  }
}
