// The list of past conversations, as stored on this device. The main process keeps the list up to date and reports changes.

import { computed, nextTick } from 'vue'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { type AgentRecent, RECENTS_RENDER_LIMIT, UNTITLED } from '#shared/types/agent-home.ts'
import type { chat } from './chat.ts'
import type { ShellContext } from './context.ts'

export const recents = ({ user, state, internal, log, actions }: ShellContext<typeof chat>) => {
  /**
   * Applies renames and deletions that the stored list does not contain yet. A conversation without a name gets an empty one,
   * and each view replaces it by a text in the user's language.
   */
  const showPendingChanges = (rows: readonly AgentRecent[]): readonly AgentRecent[] => {
    const names = new Map(rows.map(({ id, name }) => [id, name]))
    internal.pendingDeletes = new Set([...internal.pendingDeletes].filter(id => names.has(id)))
    internal.pendingRenames = new Map(
      [...internal.pendingRenames].filter(([id, name]) => names.get(id) !== name),
    )
    return rows
      .filter(({ id }) => !internal.pendingDeletes.has(id))
      .map(row => ({
        ...row,
        name: internal.pendingRenames.get(row.id) ?? (row.name === UNTITLED ? '' : row.name),
      }))
  }

  /** Closes conversations that were deleted on another device, because no one would answer there. */
  const leaveDeletedElsewhere = async (deletedIds: readonly string[]): Promise<void> => {
    for (const id of deletedIds) {
      state.lastDeletedRecentId = id
      if (state.chatProjectId === id) actions.leaveDeletedChat()
      // Each view compares its conversation only with the latest deleted one.
      await nextTick()
    }
  }

  /** Reads the list from the device. */
  const readCachedRecents = async (): Promise<void> => {
    const isLatest = user.fenceLatest('recents')
    const request = {
      offset: 0,
      limit: RECENTS_RENDER_LIMIT,
      excludeUnreadIds: [...new Set(state.onScreenProjects.values())],
    }
    const answer = await callMain(main => main.nativeAgent?.recentsListCache(request))
    if (!answer.success || !isLatest()) return
    const { items, unreadTotal, deletedIds = [] } = answer.data
    const listedBefore = new Set(state.recents.map(({ id }) => id))
    state.recents = showPendingChanges(items)
    state.agentUnreadTotal = unreadTotal
    state.recentsHasMore = internal.recentsServerHasMore
    await leaveDeletedElsewhere(deletedIds.filter(id => listedBefore.has(id)))
  }

  const syncHead = async (): Promise<void> => {
    const isSameUser = user.fence()
    state.recentsRefreshing = true
    const answer = await callMain(main => main.nativeAgent?.recentsSyncHead())
    if (!isSameUser()) return
    if (answer.success) {
      internal.recentsServerHasMore = answer.data.serverHasMore
      state.recentsHeadSynced = true
    } else log.warn(`Recents head sync failed reason:${answer.error.message}`)
    await readCachedRecents()
    if (!isSameUser()) return
    internal.headSync = null
    state.recentsRefreshing = false
  }

  /** Calls during a running request wait for that request. */
  const refreshRecents = (): Promise<void> => {
    internal.headSync ??= syncHead()
    return internal.headSync
  }

  listenToMain(main => main.nativeAgent?.onRecentsUpdated(() => void readCachedRecents()))
  listenToMain(main =>
    main.nativeAgent?.onGenerating(({ projectIds }) => {
      state.generatingProjectIds = new Set(projectIds)
    }),
  )

  return {
    hasAgentActivity: computed(() => state.agentUnreadTotal > 0),
    recentsListState: computed(() => {
      if (state.recents.length > 0) return 'rows'
      const isFirstSync = !state.recentsHeadSynced && (state.recentsLoading || state.recentsRefreshing)
      return isFirstSync ? 'loading' : 'empty'
    }),
    readCachedRecents,
    refreshRecents,

    /** Called by a list that becomes visible. */
    async initRecents(): Promise<void> {
      const isSameUser = user.fence()
      if (state.recents.length === 0) state.recentsLoading = true
      await readCachedRecents()
      if (!isSameUser()) return
      if (state.recents.length > 0) state.recentsLoading = false
      await refreshRecents()
      if (isSameUser()) state.recentsLoading = false
    },

    async loadMoreRecents(): Promise<void> {
      if (state.recentsLoadingMore || !state.recentsHasMore) return
      if (!internal.recentsServerHasMore) {
        state.recentsHasMore = false
        return
      }
      const isSameUser = user.fence()
      state.recentsLoadingMore = true
      const answer = await callMain(main => main.nativeAgent?.recentsSyncMore())
      if (!isSameUser()) return
      if (answer.success) {
        internal.recentsServerHasMore = answer.data.serverHasMore
        await readCachedRecents()
        if (!isSameUser()) return
      } else state.recentsHasMore = false
      state.recentsLoadingMore = false
    },
  }
}
