// The agent reads the files of its conversation. A message must therefore wait while a draft that the user has edited is
// being written back to them.

import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { CANONICAL_DRAFT_OPENING } from '#shared/agent/prompt-metadata.ts'
import { useOpenDrafts } from './open-drafts.ts'
import { trackWriteBack } from './write-backs.ts'

type ProjectSaves = Readonly<{
  /** The latest save while it runs. It never rejects. */
  pending?: Promise<void>
  /** Why the latest save has failed. */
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

/** Tells a message of this conversation what to wait for, and which draft the user means. */
export const draftSaveGateForTurn = (projectId: string | null): ProjectSaves => {
  if (!projectId) return {}
  const { gateOf } = useDraftSaves()
  const before = gateOf(projectId)
  // What was typed just now is in no save yet, and one that has failed is tried again.
  useOpenDrafts().saveAllOf(projectId)
  // Whoever waited for each new attempt would never hear that they fail.
  return before.error && !before.pending ? before : gateOf(projectId)
}

/** Waits for the save that runs. Answers whether the latest one has worked. */
export const untilDraftSaved = async (projectId: string): Promise<boolean> => {
  const { gateOf } = useDraftSaves()
  await gateOf(projectId).pending
  return !gateOf(projectId).error
}

export const trackDraftSave = (projectId: string, path: string, save: Promise<unknown>): void => {
  if (!projectId || !path) return
  trackWriteBack(projectId, path, save)
  useDraftSaves().track(projectId, path, save)
}

/** The prompt, with a note for the agent alone. */
export const withCanonicalDeliverable = (prompt: string, path: string): string =>
  `${prompt}\n\n${CANONICAL_DRAFT_OPENING} ${path}. Read this file first, the user may have edited it.]`
