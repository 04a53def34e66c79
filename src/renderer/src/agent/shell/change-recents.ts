// Renames and deletes past conversations. Both changes show at once, and are reverted when the server refuses them.

import { callMain } from '#renderer/core/bridge.ts'
import { agentTelemetry } from '#renderer/core/telemetry/agent-telemetry.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { chat } from './chat.ts'
import type { ShellContext } from './context.ts'
import type { recents } from './recents.ts'

export type DeleteOutcome =
  | Readonly<{ ok: true }>
  /** "ipc": the request was not sent, or the user has changed. */
  | Readonly<{ ok: false; reason: 'ipc' }>
  | Readonly<{ ok: false; reason: 'generating' }>
  | Readonly<{ ok: false; reason: 'server'; message: string }>

export const changeRecents = ({
  user,
  state,
  internal,
  isGenerating,
  actions,
}: ShellContext<typeof chat | typeof recents>) => {
  const showName = (id: string, name: string): void => {
    state.recents = state.recents.map(row => (row.id === id ? { ...row, name } : row))
  }

  return {
    /** True even before the server has answered, because the view on the agent's own screen closes at once. */
    isDeleted: (id: string): boolean => id === state.lastDeletedRecentId || internal.pendingDeletes.has(id),

    /** Returns whether the new name was saved. */
    async renameRecent(id: string, newName: string): Promise<boolean> {
      const name = newName.trim()
      const row = state.recents.find(recent => recent.id === id)
      if (!id || !name || row?.name === name) return false
      const isSameUser = user.fence()
      const titleBefore = state.chatTitleOverride
      internal.pendingRenames = new Map(internal.pendingRenames).set(id, name)
      showName(id, name)
      if (state.chatProjectId === id) state.chatTitleOverride = name

      const answer = await callMain(main => main.nativeAgent?.recentsRename({ id, name }))
      if (answer.success) {
        track('agent_conversation_renamed', { name_length: name.length })
        // From now on, the list provides the name, including later changes on other devices.
        if (isSameUser() && row && state.chatTitleOverride === name) state.chatTitleOverride = null
        return true
      }
      // If the user has chosen another name in the meantime, there is nothing to revert.
      if (isSameUser() && internal.pendingRenames.get(id) === name) {
        internal.pendingRenames = new Map([...internal.pendingRenames].filter(([other]) => other !== id))
        if (row) showName(id, row.name)
        // The previous name may have been refused too, so the list decides.
        if (state.chatProjectId === id && state.chatTitleOverride === name)
          state.chatTitleOverride = row ? null : titleBefore
        await actions.readCachedRecents()
      }
      return false
    },

    async deleteRecent(id: string): Promise<DeleteOutcome> {
      if (!id) return { ok: false, reason: 'ipc' }
      const usage = { surface: 'recents-menu', wasOpen: state.chatProjectId === id }
      if (isGenerating(id)) {
        agentTelemetry.chatDeleteFailed({ ...usage, reason: 'generating' })
        return { ok: false, reason: 'generating' }
      }
      agentTelemetry.chatDeleteStarted(usage)
      const isSameUser = user.fence()
      const index = state.recents.findIndex(recent => recent.id === id)
      const row = state.recents[index]
      state.recents = state.recents.filter(recent => recent.id !== id)
      internal.pendingDeletes = new Set(internal.pendingDeletes).add(id)
      if (usage.wasOpen) actions.leaveDeletedChat()

      const answer = await callMain(main => main.nativeAgent?.recentsDelete({ id }))
      if (answer.success) {
        agentTelemetry.chatDeleteSucceeded(usage)
        if (isSameUser()) state.lastDeletedRecentId = id
        return { ok: true }
      }
      agentTelemetry.chatDeleteFailed({ ...usage, reason: 'server' })
      if (!isSameUser()) return { ok: false, reason: 'ipc' }
      internal.pendingDeletes = new Set([...internal.pendingDeletes].filter(other => other !== id))
      if (row) state.recents = state.recents.toSpliced(index, 0, row)
      await actions.readCachedRecents()
      return { ok: false, reason: 'server', message: answer.error.message || 'delete failed' }
    },
  }
}
