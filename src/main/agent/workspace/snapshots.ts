// Reads the work of a team's agent for one conversation, and sends it the user's actions.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, recordOf, type WireRecord, wireList } from '#shared/read-fields.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import { projectIn } from '../home/project-history.ts'
import type { DezarudContext } from './dezarud-context.ts'

/** A record as the server sends it. It has more fields than these. */
export type DezarudWorkspaceSnapshot = WireRecord &
  Readonly<{
    /** The piece of work that the snapshot describes. */
    inbox_id?: unknown
    /** True when nothing has happened since the completed work that the caller has named. */
    unchanged?: unknown
    /** True when `messages` lacks a part of the history. */
    history_pending?: unknown
    busy?: unknown
    phase?: unknown
    failure_code?: unknown
    messages?: unknown
  }>

export const snapshotOperations = ({ requests }: DezarudContext) => {
  const pathOf = (projectId: string, { agentId }: DezarudTarget): string =>
    `/api/digital-employee/vedovud/projects/${encodeURIComponent(projectId)}/agents/${encodeURIComponent(agentId)}`

  /** Adds the earlier messages. If they cannot be read now, `history_pending` says so, and the caller tries again. */
  const withHistory = async (
    snapshot: DezarudWorkspaceSnapshot,
    { ownerId }: DezarudTarget,
    projectId: string,
  ): Promise<DezarudWorkspaceSnapshot> => {
    try {
      const answer = await requests.ofUser(ownerId).get('/api/project', { id: projectId })
      if (Object.keys(answer).length === 0) throw new Error('The project is no JSON object')
      const { messages } = recordOf(projectIn(answer).session_state)
      return { ...snapshot, messages: joinMessages(messages, snapshot.messages), history_pending: false }
    } catch {
      requests.chatOwner(ownerId)
      return { ...snapshot, history_pending: true }
    }
  }

  return {
    /** Describes the given piece of work, or the latest one without `inboxId`. */
    async workspaceSnapshot(
      target: DezarudTarget,
      projectId: string,
      inboxId?: string,
      unchangedInboxId?: string,
    ): Promise<DezarudWorkspaceSnapshot> {
      const query = { inbox_id: inboxId, unchanged_inbox_id: unchangedInboxId }
      const snapshot: DezarudWorkspaceSnapshot = await requests
        .ofUser(target.ownerId)
        .get(pathOf(projectId, target), query)
      // This is a gateway's page. As a snapshot it would mean that the agent has finished.
      if (Object.keys(snapshot).length === 0)
        throw new VURaziError('NetworkError', 'The snapshot is no JSON object', { code: 'ENETWORK' })
      const hasNewWork =
        !inboxId &&
        unchangedInboxId !== undefined &&
        snapshot.unchanged !== true &&
        snapshot.history_pending !== true &&
        snapshot.inbox_id !== unchangedInboxId
      return hasNewWork ? withHistory(snapshot, target, projectId) : snapshot
    },

    /** Stops the agent, or sends it the user's answer. */
    async workspaceAction(target: DezarudTarget, projectId: string, body: WireRecord): Promise<void> {
      await requests.ofUser(target.ownerId).post(`${pathOf(projectId, target)}/actions`, body)
    },
  }
}

/**
 * Combines the history with the snapshot. A message that is in both keeps its place in the history, with the content of
 * the snapshot.
 */
const joinMessages = (history: unknown, latest: unknown): readonly WireRecord[] => {
  const byId = new Map<string, WireRecord>()
  for (const message of [...wireList(history), ...wireList(latest)].filter(isRecord)) {
    const id = filledText(message.id)
    if (id) byId.set(id, message)
  }
  return [...byId.values()]
}
