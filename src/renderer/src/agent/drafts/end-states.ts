// Remembers which of the agent's drafts were sent, scheduled or discarded, and which calendar actions were confirmed.

import { defineStore } from 'pinia'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { useReturnedSends } from '#renderer/mail/returned-sends.ts'
import { parseQorcalFile } from '#shared/agent/calendar-action-file.ts'
import { parseVedovudFile } from '#shared/agent/email-draft-file.ts'
import type { ProjectFileEntry } from '#shared/types/agent-home.ts'
import { readFileText } from '../files/fetch-text.ts'
import { type FileReference, findRosterFile, readRoster } from '../files/roster.ts'
import { lastPathSegment } from '../steps/tool-call.ts'
import { hasLaterText, readVedovudTerminalContent, type VedovudFileScope } from './draft-binding.ts'
import { awaitWriteBack, trackWriteBack } from './write-backs.ts'

/** "confirmed" applies to calendar actions only. */
export type DraftTerminalState = 'sent' | 'scheduled' | 'discarded' | 'confirmed'

type EndStates = ReadonlyMap<string, DraftTerminalState>

const useDraftEndStates = defineStore('agentDraftEndStates', () => {
  /** Maps projects to the states of their files, which are listed by path. */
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

/** Drafts in two folders can have the same name, so the name only counts when no path is known. */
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

/** Whether the user has changed this text of the agent, and this device no longer has the result. */
export const isOutdatedText = (scope: VedovudFileScope, text: string): boolean => {
  const { projectId, path } = scope
  if (hasLaterText(scope, text)) return true
  const hasEnded = draftTerminalState(projectId, { name: path, path }) !== undefined
  return hasEnded && readVedovudTerminalContent(scope, text) === null
}

type DraftFile = FileReference & Readonly<{ kind?: string | undefined }>

/** Reads the state of each draft from the project's files. Files that cannot be read keep their known state. */
export const probeDraftTerminalStates = async (
  projectId: string | null | undefined,
  files: readonly DraftFile[],
): Promise<void> => {
  if (!projectId || files.length === 0) return
  const roster = (await readRoster(projectId)) ?? []
  await Promise.all(files.map(file => probeFile(projectId, file, roster)))
}

const probeFile = async (
  projectId: string,
  file: DraftFile,
  roster: readonly ProjectFileEntry[],
): Promise<void> => {
  const stored = findRosterFile(roster, file)
  if (!stored?.downloadUrl) return
  const path = stored.path || file.name
  await awaitWriteBack(projectId, { name: file.name, path })
  const known = draftTerminalState(projectId, { name: path, path })
  const text = await readFileText(stored.downloadUrl)
  // The user can have finished the draft while its older text was loading.
  if (text === null || draftTerminalState(projectId, { name: path, path }) !== known) return
  const kept = readVedovudTerminalContent({ projectId, path }, text)
  const current = kept ?? text
  const end =
    file.kind === 'vedovud' ? endOfDraft(current) : parseQorcalFile(current)?.confirmedAt && 'confirmed'
  if (end) markDraftTerminal(projectId, path, end)
  else clearDraftTerminal(projectId, path)
  if (end && kept !== null) retryWriteBack({ projectId, path }, kept)
}

/**
 * Writes a text that never reached the project, because the application or the connection ended. The agent reads the file
 * there.
 */
const retryWriteBack = (scope: VedovudFileScope, content: string): void => {
  const saving = callMain(main => main.nativeAgent?.projectFileSave({ ...scope, content }))
  trackWriteBack(scope.projectId, scope.path, saving)
}

const endOfDraft = (text: string): DraftTerminalState | undefined => {
  const { sentAt, scheduledAt, scheduledActionId, discardedAt } = parseVedovudFile(text) ?? {}
  if (sentAt) return 'sent'
  if (scheduledAt) return useReturnedSends().ids.includes(scheduledActionId ?? '') ? undefined : 'scheduled'
  return discardedAt ? 'discarded' : undefined
}
