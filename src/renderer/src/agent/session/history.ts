// Opens a stored conversation. First loads its history, then connects to the agent for everything that follows.

import { callMain } from '#renderer/core/bridge.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { ProjectHistory } from '#shared/types/agent-home.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'
import { effectiveAgentModel } from '../agent-model-store.ts'
import type { createMessageFolding } from './fold-messages.ts'
import type { Conversation } from './state.ts'

type Neighbours = Readonly<{
  conversation: Conversation
  folding: ReturnType<typeof createMessageFolding>
  onExecutionTarget: (target: DezarudTarget | null) => void
}>

export const createHistory = ({ conversation, folding, onExecutionTarget }: Neighbours) => {
  const { state } = conversation

  /**
   * Blocks sending until the history has loaded. Before that, it is unknown what a message would answer, and who would
   * receive it.
   */
  const blockUntilRetried = (): void => {
    state.busy = false
    state.executionBlocked = true
    state.historyLoadFailed = true
    state.error = { key: 'agent.chat.error.generic' }
  }

  const applyHistory = (history: ProjectHistory, isShown: boolean): void => {
    state.chatHistoryIds = history.history
    state.compactSessionId = history.compactSessionId
    if (isShown) folding.appendHistory(history.messages)
    else folding.seedFromHistory(history.messages)
    if (history.dezarudTargetInvalid) {
      state.busy = false
      state.error = { key: 'agent.dezarudChat.invalidTarget' }
      return
    }
    state.executionBlocked = false
    state.executionTarget = history.dezarudTarget ?? null
    state.isTargetFrozen = true
    onExecutionTarget(state.executionTarget)
  }

  const attach = async (projectId: string): Promise<void> => {
    const { reqId, executionTarget: target } = state
    const isCurrent = conversation.fence()
    if (target) {
      state.attachingReqId = reqId
      state.executionBlocked = true
    }
    const useModel = await effectiveAgentModel()
    if (!isCurrent()) return
    const request = { reqId, projectId, ...omitUndefined({ useModel, dezarudTarget: target ?? undefined }) }
    const { success } = await callMain(main => main.nativeAgent?.resume(request))
    if (!target) return
    if (!isCurrent()) {
      // The conversation was connected, but no view needs it any more.
      if (success && state.disposed && state.busy) void callMain(main => main.nativeAgent?.detach(reqId))
      else if (success) void callMain(main => main.nativeAgent?.cancel(reqId))
      return
    }
    state.attachingReqId = null
    if (success) {
      state.executionBlocked = false
      return
    }
    state.isTurnAccepted = false
    state.attached = false
    state.historyProjectId = projectId
    blockUntilRetried()
  }

  const resumeProject = async (
    id: string,
    { knownGenerating = false }: Readonly<{ knownGenerating?: boolean }> = {},
  ): Promise<void> => {
    const isShown = state.executionTarget !== null && state.historyLoadFailed && state.historyProjectId === id
    state.isTurnAccepted = false
    state.loadingHistory = true
    state.historyLoadFailed = false
    state.executionBlocked = true
    state.error = null
    state.started = true
    if (knownGenerating) state.busy = true
    state.historyProjectId = id
    const answer = await callMain(main => main.nativeAgent?.homeProjectMessages({ projectId: id }))
    if (state.disposed) return
    state.loadingHistory = false
    if (answer.success) applyHistory(answer.data, isShown)
    else blockUntilRetried()
    if (state.executionBlocked || (state.executionTarget && state.observationPaused)) return
    state.started = true
    await attach(id)
  }

  const retryConnection = async (): Promise<void> => {
    if (state.historyLoadFailed && state.historyProjectId !== null && !state.loadingHistory)
      return resumeProject(state.historyProjectId)
    if (state.executionBlocked) return
    const projectId = state.projectId ?? (state.executionTarget && state.historyProjectId)
    if (projectId === null) {
      state.interrupted = false
      return
    }
    state.error = null
    state.started = true
    state.attached = false
    await attach(projectId)
  }

  /** Starts with the session that the visible messages summarise, because the server's list may not contain it. */
  const nextOlderId = (): string | undefined => {
    const { compactSessionId, loadedOlderIds, chatHistoryIds } = state
    if (compactSessionId !== null && !loadedOlderIds.includes(compactSessionId)) return compactSessionId
    return chatHistoryIds.slice(1).find(id => !loadedOlderIds.includes(id))
  }

  return {
    resumeProject,
    retryConnection,
    hasOlder: (): boolean => nextOlderId() !== undefined,

    /** Returns an error, or null. */
    async loadOlderMessages(): Promise<IpcError | null> {
      const { historyProjectId: projectId, loadingOlder } = state
      const chatSessionId = nextOlderId()
      if (loadingOlder || projectId === null || chatSessionId === undefined) return null
      state.loadingOlder = true
      const answer = await callMain(main => main.nativeAgent?.homeChatSession({ projectId, chatSessionId }))
      state.loadingOlder = false
      if (state.disposed) return null
      if (!answer.success) return answer.error
      state.loadedOlderIds = [chatSessionId, ...state.loadedOlderIds]
      state.compactSessionId = answer.data.compactSessionId
      folding.prependHistory(answer.data.messages)
      return null
    },

    /**
     * Loads what was said while another view had the connection. Afterwards takes over the connection if `isWanted` returns
     * true, because a turn is still running and the user is watching. Returns whether loading has failed.
     */
    async catchUp(isWanted = (): boolean => false): Promise<boolean> {
      const { projectId, started, executionBlocked, failedSend } = state
      if (projectId === null || started || executionBlocked || failedSend) return false
      const isCurrent = conversation.fence()
      const answer = await callMain(main => main.nativeAgent?.homeProjectMessages({ projectId }))
      if (!isCurrent() || state.started) return false
      if (answer.success) folding.appendHistory(answer.data.messages)
      if (!isWanted()) return !answer.success
      // A view that closes before it has connected does not stop the user's own agent. A team's agent may have been stopped,
      // so it does not count as busy yet.
      if (state.executionTarget === null) state.busy = true
      await retryConnection()
      return !answer.success
    },

    /** Connects again to a conversation whose agent continues to work without a view. */
    async resumeObservation(): Promise<void> {
      state.observationPaused = false
      const { executionTarget, disposed, started, busy, loadingHistory } = state
      if (executionTarget && !disposed && !started && !busy && !loadingHistory) await retryConnection()
    },
  }
}
