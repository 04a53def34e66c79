// What has become of the drafts and calendar actions that the agent has delivered.

import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { FileReference } from '../files/roster.ts'
import { lastPathSegment } from '../steps/tool-call.ts'

/** The last one is that of a calendar action. */
export type DraftTerminalState = 'sent' | 'scheduled' | 'discarded' | 'confirmed'

type EndStates = ReadonlyMap<string, DraftTerminalState>

const useDraftEndStates = defineStore('agentDraftEndStates', () => {
  /** By project, then by path. */
  const state = useUserScope().state(() => ({ projects: new Map<string, EndStates>() }))

  const statesOf = (projectId: string): EndStates => state.projects.get(projectId) ?? new Map()

  return {
    statesOf,
    replace(projectId: string, change: (states: Map<string, DraftTerminalState>) => void): void {
      const states = new Map(statesOf(projectId))
      change(states)
      state.projects = new Map(state.projects).set(projectId, states)
    },
  }
})

export const markDraftTerminal = (projectId: string, path: string, end: DraftTerminalState): void => {
  if (projectId && path) useDraftEndStates().replace(projectId, states => states.set(path, end))
}

export const clearDraftTerminal = (projectId: string, path: string): void => {
  if (projectId && path) useDraftEndStates().replace(projectId, states => states.delete(path))
}

/** Two folders can hold drafts of one name, so a name says which one is meant only where no path is known. */
export const draftTerminalState = (
  projectId: string | null | undefined,
  { name, path }: FileReference,
): DraftTerminalState | undefined => {
  if (!projectId) return undefined
  const states = useDraftEndStates().statesOf(projectId)
  const known = (path && states.get(path)) || states.get(name)
  if (known || path) return known || undefined
  return [...states].findLast(([marked]) => lastPathSegment(marked) === name)?.[1]
}
