// The user's recipients in the team chat: their own agents, and the channels of their workspaces. Shows the stored lists at
// once, and the server's answer when it arrives.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { keepUnchangedFields } from '#renderer/core/keep-unchanged.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { DezarudAgent, DezarudChannelRow, DezarudDirectorySnapshot } from '#shared/types/dezarud.ts'
import { useDezarudMemberStore } from './member-search.ts'

type DirectoryState = {
  /** The user's own agents, from all workspaces. */
  dezarudAgents: readonly DezarudAgent[]
  dezarudChannels: readonly DezarudChannelRow[]
  /** Includes workspaces without agents and channels. */
  dezarudServerIds: readonly string[]
  /** The server has answered, so an empty list really means that there are none. */
  dezarudDirectoryResolved: boolean
}

type Activity = {
  /** Null until a list has said who owns it. */
  ownerId: string | null
  /** Kept after it has ended, because the device is read only once for each user. */
  deviceRead: Promise<void> | null
  isReadingDevice: boolean
  refresh: Promise<void> | null
  /** Measured by the monotonic clock, which no one can set. */
  refreshedAtMs: number
}

const REFRESH_MIN_INTERVAL_MS = 60_000

export const useDezarudDirectoryStore = defineStore('dezarudDirectory', () => {
  const user = useUserScope()
  const members = useDezarudMemberStore()
  const state = keepUnchangedFields(
    user.state<DirectoryState>(() => ({
      dezarudAgents: [],
      dezarudChannels: [],
      dezarudServerIds: [],
      dezarudDirectoryResolved: false,
    })),
  )
  const activity = user.state<Activity>(() => ({
    ownerId: null,
    deviceRead: null,
    isReadingDevice: false,
    refresh: null,
    refreshedAtMs: Number.NEGATIVE_INFINITY,
  }))
  const isPainted = computed(
    () => state.dezarudAgents.length + state.dezarudChannels.length + state.dezarudServerIds.length > 0,
  )

  /** Clears everything, as a sign-out does. */
  const resetDirectoryState = (): void => {
    user.end()
    members.clearDezarudMembers()
  }

  /**
   * Call this with each answer before showing it. Returns true when the lists belonged to another user and have been cleared.
   */
  const resetIfOwnerChanged = (ownerId: string | null): boolean => {
    if (!ownerId || ownerId === activity.ownerId) return false
    const isOther = activity.ownerId !== null
    if (isOther) resetDirectoryState()
    activity.ownerId = ownerId
    return isOther
  }

  /** Returns null after a failure, or when the user has changed in the meantime. */
  const askDevice = async (): Promise<DezarudDirectorySnapshot | null> => {
    const isSameUser = user.fence()
    const answer = await callMain(main => main.nativeAgent?.dezarudAgentsCached())
    if (!isSameUser() || !answer.success) return null
    resetIfOwnerChanged(answer.data.ownerId)
    return answer.data
  }

  const readDevice = async (): Promise<void> => {
    const isSameUser = user.fence()
    activity.isReadingDevice = true
    const directory = await askDevice()
    if (isSameUser()) activity.isReadingDevice = false
    if (!directory) return
    // The server may have answered in the meantime.
    if (state.dezarudAgents.length === 0) state.dezarudAgents = directory.agents
    if (state.dezarudServerIds.length === 0) state.dezarudServerIds = directory.serverIds
    if (state.dezarudChannels.length === 0) state.dezarudChannels = directory.channels
  }

  const readServer = async (): Promise<void> => {
    const isSameUser = user.fence()
    const answer = await callMain(main => main.nativeAgent?.dezarudAgents())
    if (!isSameUser()) return
    activity.refresh = null
    if (!answer.success) return
    const { ownerId, fetchedAt, agents, serverIds, channels } = answer.data
    resetIfOwnerChanged(ownerId)
    if (fetchedAt === null) return
    activity.refreshedAtMs = performance.now()
    state.dezarudDirectoryResolved = true
    state.dezarudAgents = agents
    state.dezarudServerIds = serverIds
    state.dezarudChannels = channels
  }

  return {
    ...toRefs(state),
    /** True while the first lists are loading. */
    dezarudAgentsLoading: computed(
      () => !isPainted.value && (activity.isReadingDevice || activity.refresh !== null),
    ),
    /** The server has not answered, and no request is running. */
    dezarudDirectoryFailed: computed(() => !state.dezarudDirectoryResolved && activity.refresh === null),
    resetIfOwnerChanged,
    resetDirectoryState,

    /**
     * Shows the stored lists without asking the server. Also notices a change of user while the lists of the previous one are
     * on screen.
     */
    async loadCachedDezarudDirectory(): Promise<void> {
      if (isPainted.value) await askDevice()
      if (isPainted.value) return
      activity.deviceRead ??= readDevice()
      await activity.deviceRead
    },

    /** Takes seconds. While lists are on screen, it runs at most once a minute unless forced. */
    async refreshDezarudDirectory(isForced = false): Promise<void> {
      const isFresh = performance.now() - activity.refreshedAtMs < REFRESH_MIN_INTERVAL_MS
      if (!isForced && !activity.refresh && isPainted.value && isFresh) return
      activity.refresh ??= readServer()
      await activity.refresh
    },
  }
})
