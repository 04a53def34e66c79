// Holds back messages to the agent while an edited draft is being written to the files of the conversation, because the agent
// reads it there.

import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { CANONICAL_DRAFT_OPENING } from '#shared/agent/prompt-metadata.ts'
import { useOpenDrafts } from './open-drafts.ts'
import { trackWriteBack } from './write-backs.ts'

type ProjectSaves = Readonly<{
  /** The latest save while it is running. Never rejects. */
  pending?: Promise<void>
  /** The reason why the latest save has failed. */
  error?: unknown
  /** The draft that was saved last. */
  path?: string
}>

const useDraftSaves = defineStore('agentDraftSaves', () => {
  const state = useUserScope().state(() => ({ saves: new Map<string, ProjectSaves>() }))

  const change = (projectId: string, changes: ProjectSaves): void => {
    state.saves = new Map(state.saves).set(projectId, { ...state.saves.get(projectId), ...changes })
  }

  return {
    gateOf: (projectId: string): ProjectSaves => state.saves.get(projectId) ?? {},

    track(projectId: string, path: string, save: Promise<unknown>): void {
      const settle = (outcome: ProjectSaves): void => {
        const isLatest = state.saves.get(projectId)?.pending === pending
        if (isLatest) change(projectId, { ...outcome, pending: undefined })
      }
      const pending: Promise<void> = save.then(
        () => settle({ path, error: undefined }),
        (error: unknown) => settle({ error: error ?? new Error('The draft was not saved') }),
      )
      change(projectId, { pending })
    },
  }
})

/** Returns what a message in this conversation has to wait for, and the draft that the user has edited last. */
export const draftSaveGateForTurn = (projectId: string | null): ProjectSaves => {
  if (!projectId) return {}
  const { gateOf } = useDraftSaves()
  const before = gateOf(projectId)
  // Saves what was typed just now, and retries a failed save.
  useOpenDrafts().saveAllOf(projectId)
  // After a failure, the message does not wait for the new attempt. Otherwise repeated attempts would hide that they all
  // fail.
  return before.error && !before.pending ? before : gateOf(projectId)
}

/** Waits for the running save. Returns whether the latest one has succeeded. */
export const waitForDraftSave = async (projectId: string): Promise<boolean> => {
  const { gateOf } = useDraftSaves()
  await gateOf(projectId).pending
  return !gateOf(projectId).error
}

export const trackDraftSave = (projectId: string, path: string, save: Promise<unknown>): void => {
  if (!projectId || !path) return
  trackWriteBack(projectId, path, save)
  useDraftSaves().track(projectId, path, save)
}

/** Adds a note about the draft to the prompt, which only the agent sees. */
export const withCanonicalDeliverable = (prompt: string, path: string): string =>
  `${prompt}\n\n${CANONICAL_DRAFT_OPENING} ${path}. Read this file first, the user may have edited it.]`
