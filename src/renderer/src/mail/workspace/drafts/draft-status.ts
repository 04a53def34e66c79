// Shows whether the server has the written text. A save only puts the draft into the queue, which reports the rest.

import { watch } from 'vue'
import type { SavedDraft } from '#shared/types/compose.ts'
import type { DraftSyncState, OpStatus } from '#shared/types/op-queue.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { DraftSaveStatus, DraftSession } from './draft-session.ts'

const STATUS_BY_EVENT: Readonly<Record<DraftSyncState['state'], DraftSaveStatus>> = {
  queued: 'queued',
  running: 'saving',
  saved: 'saved',
  failed: 'failed',
}

const STATUS_BY_OPERATION: Partial<Record<OpStatus, DraftSaveStatus>> = {
  queued: 'queued',
  running: 'saving',
  dead: 'failed',
}

export const createDraftStatus = ({ state, queue, mail }: WorkspaceContext) => {
  /** The last event of each draft that is not open: a first save is queued before it has answered. */
  const waitingEvents = new Map<string, DraftSyncState>()
  /** Maps a draft's old id to its new ones. The upload that has changed them still ends under the old id. */
  const rewires = new Map<string, SavedDraft>()

  const showEvent = ({ state: syncState }: DraftSyncState): void => {
    state.composerSaveStatus = STATUS_BY_EVENT[syncState]
    if (syncState === 'saved') state.composerDraftSavedAt = new Date().toISOString()
  }

  /** The present ids of a draft: the server may change them before the save that has created it has ended. */
  const findCurrentIds = (draft: SavedDraft): SavedDraft => rewires.get(draft.emailId) ?? draft

  mail.onDraftIdRewired(({ oldId, newId, draftId }) => {
    rewires.delete(newId)
    if (oldId !== newId) rewires.set(oldId, { emailId: newId, draftId: draftId || null })
  })
  queue.onDraftSyncState(event => {
    const { emailId } = findCurrentIds({ emailId: event.emailId, draftId: null })
    if (emailId !== state.composerEmailId) return void waitingEvents.set(emailId, event)
    waitingEvents.delete(emailId)
    showEvent(event)
  })
  watch(
    () => state.composerEmailId,
    (emailId, previousId) => {
      if (!emailId) return waitingEvents.clear()
      if (previousId) waitingEvents.delete(previousId)
      const event = waitingEvents.get(emailId)
      waitingEvents.delete(emailId)
      if (event) showEvent(event)
    },
  )

  return {
    findCurrentIds,

    /** Shows the status of a reopened draft, whose last save may still wait in the queue. */
    async hydrateDraftSyncStatus(session: DraftSession): Promise<void> {
      const { emailId, senderAccountId: accountId } = session
      if (!emailId || !accountId) return
      const [outbox, failedIds] = await Promise.all([
        mail.opsListOutbox().catch(() => []),
        mail.listFailedDraftIds({ accountId }).catch((): readonly string[] => []),
      ])
      // An event or a save is newer.
      if (state.session !== session || state.composerSaveStatus !== 'saved') return
      // Earlier saves are listed too.
      const save = outbox.findLast(op => op.opType === 'draft-upsert' && op.emailId === emailId)
      if (save) state.composerSaveStatus = STATUS_BY_OPERATION[save.status] ?? 'saved'
      else if (failedIds.includes(emailId)) state.composerSaveStatus = 'failed'
    },
  }
}
