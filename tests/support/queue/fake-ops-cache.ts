import type { OpsCacheBridge, UnreadCorrectionHooks } from '#main/mail/ops/cache-bridge.ts'

/** Creates a cache bridge with the given members, which keeps the commit holds. A call of any other member fails. */
export const fakeOpsCache = (members: Partial<OpsCacheBridge> = {}) => {
  const everHeld: string[] = []
  const held = new Set<string>()
  const holds: Partial<UnreadCorrectionHooks> = {
    holdCommit(opId) {
      everHeld.push(opId)
      held.add(opId)
    },
    releaseCommit: opId => void held.delete(opId),
    isCommitHeld: opId => held.has(opId),
  }
  const cache = {
    captureAccountLease: () => () => true,
    resolveAccountEmail: () => null,
    emitFolderRefresh: () => undefined,
    reassertSnoozes: async () => undefined,
    unreadCorrections: holds,
    ...members,
  } as OpsCacheBridge
  return { cache, hooks: holds as UnreadCorrectionHooks, held, everHeld }
}
