// Where the user can write to in the team chat: their own agents, and the channels of their workspaces. It shows at once
// what the device keeps, and the server's answer once that has come.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { keepUnchangedFields } from '#renderer/core/keep-unchanged.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { DezarudAgent, DezarudChannelRow, DezarudDirectorySnapshot } from '#shared/types/dezarud.ts'
import { useDezarudMemberStore } from './member-search.ts'

type DirectoryState = {
  /** The user's own, of all workspaces. */
  dezarudAgents: readonly DezarudAgent[]
  dezarudChannels: readonly DezarudChannelRow[]
  /** Of every workspace, also of those without agents and channels. */
  dezarudServerIds: readonly string[]
  /** The server has answered, so an empty list means that there are none. */
  dezarudDirectoryResolved: boolean
}

type Activity = {
  /** Null until a directory has said whose it is. */
  ownerId: string | null
  /** Stays once it has ended: the device is read once for each user. */
  deviceRead: Promise<void> | null
  isReadingDevice: boolean
  refresh: Promise<void> | null
  /** By the clock that no one can set. */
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

  /** What a sign-out does. */
  const resetDirectoryState = (): void => {
    user.end()
    members.clearDezarudMembers()
  }

  /** Call it with each answer before that is shown. True when the lists were another user's, and are empty now. */
  const resetIfOwnerChanged = (ownerId: string | null): boolean => {
    if (!ownerId || ownerId === activity.ownerId) return false
    const isOther = activity.ownerId !== null
    if (isOther) resetDirectoryState()
    activity.ownerId = ownerId
    return isOther
  }

  /** Null after a failure, and when the user has changed meanwhile. */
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
    // The server may have answered meanwhile.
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
    /** Something is on its way, and there is nothing to show yet. */
    dezarudAgentsLoading: computed(
      () => !isPainted.value && (activity.isReadingDevice || activity.refresh !== null),
    ),
    /** The server has not answered, and is not being asked. */
    dezarudDirectoryFailed: computed(() => !state.dezarudDirectoryResolved && activity.refresh === null),
    resetIfOwnerChanged,
    resetDirectoryState,

    /** Without a request. Also notices another user while the lists of the one before are shown. */
    async loadCachedDezarudDirectory(): Promise<void> {
      if (isPainted.value) await askDevice()
      if (isPainted.value) return
      activity.deviceRead ??= readDevice()
      await activity.deviceRead
    },

    /** Takes seconds. While something is shown, at most once a minute unless forced. */
    async refreshDezarudDirectory(isForced = false): Promise<void> {
      const isFresh = performance.now() - activity.refreshedAtMs < REFRESH_MIN_INTERVAL_MS
      if (!isForced && !activity.refresh && isPainted.value && isFresh) return
      activity.refresh ??= readServer()
      await activity.refresh
    },
  }
})
