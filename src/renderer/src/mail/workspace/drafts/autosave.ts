// Saves the draft of the open composer. One save runs at a time. Changes during a save lead to one more save with the
// newest text.

import { nextTick, watch } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { copyFromDraft } from '#shared/mail/draft-files.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { SavedDraft } from '#shared/types/compose.ts'
import { isDeleting, isSavedByCard, startSave } from '../../draft-coordination.ts'
import { keepOpenNames } from '../../open-names.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import { buildDraftPayload, identifyDraft } from './draft-content.ts'
import type { UnsavedDraft } from './draft-session.ts'
import type { createDraftStatus } from './draft-status.ts'
import { isSaveRunning, readOrphanedDraft, readUnsavedDraft } from './unsaved-draft.ts'
import type { createWriterPanelParking } from './writer-panel-parking.ts'

type Context = WorkspaceContext<typeof createDraftStatus | typeof createWriterPanelParking>

export const createAutosave = (context: Context) => {
  const { store, state, mail, list, composerRef, draftSaved, findOpenDraft, actions, log } = context
  const user = useUserScope()

  const showNewDraft = async (saved: SavedDraft): Promise<void> => {
    state.composerEmailId = saved.emailId
    state.composerDraftId = saved.draftId
    await selectOpenDraft()
  }

  /**
   * Selects the open draft. While another message is loading, the selection stays: that message replaces the composer
   * when it has been read.
   */
  const selectOpenDraft = async (): Promise<void> => {
    if (!state.session || store.detailLoading) return
    const { emailId, mode, originMail } = state.session
    if (emailId === store.selectedEmailId) return
    // An empty draft is not saved, so it has no line in the list.
    if (!emailId) return store.clearSelection()
    store.markSelectedById(emailId, mode === 'new' ? null : (originMail?.threadId ?? null))
    await nextTick()
    list.value?.scrollSelectedIntoView()
  }
  // Selects the draft again when the other message could not be read, as the toolbar must apply to it.
  watch(() => store.detailLoading, selectOpenDraft)

  const save = async (draft: UnsavedDraft): Promise<boolean> => {
    const { session, content, payload } = draft
    const isCurrent = () => state.session === session
    const { openNames } = content
    const isSameUser = user.fence()
    const request = mail.upsertDraft(payload)
    if (payload.emailId) {
      // Store them before the save has ended: the user may open the draft again while the server still takes it.
      if (openNames) keepOpenNames(payload.emailId, openNames)
      session.updateInFlight = true
      startSave(payload.emailId, request)
    } else session.firstSavePromise = request
    if (isCurrent()) state.composerSaveStatus = 'saving'
    try {
      const saved = actions.findCurrentIds(await request)
      session.baseline = content
      if (!payload.emailId) {
        if (openNames) keepOpenNames(saved.emailId, openNames)
        session.emailId = saved.emailId
        session.draftId = saved.draftId
        actions.moveParkedAiWriteToDraft(session, saved.emailId)
        if (isCurrent()) void showNewDraft(saved)
      }
      if (isCurrent()) store.scheduleUnreadCountsRefresh()
      if (isSameUser()) void draftSaved.trigger(draft)
      return true
    } catch (error) {
      log.warn(`[MailWorkspace] draft save failed reason:${messageOf(error)}`)
      if (isCurrent()) state.composerSaveStatus = 'failed'
      return false
    } finally {
      if (payload.emailId) session.updateInFlight = false
      else session.firstSavePromise = null
      if (isCurrent()) runFoldedSave()
    }
  }

  const runFoldedSave = (): void => {
    if (!state.session?.pendingDirty || state.composerSending) return
    state.session.pendingDirty = false
    void triggerSave()
  }

  /**
   * Saves a draft without waiting for running saves: the main process keeps their order. Only a first save must end
   * before, as it makes the draft.
   */
  const saveWithoutWaiting = async (draft: UnsavedDraft): Promise<boolean> => {
    const { session, payload } = draft
    if (session.firstSavePromise) await session.firstSavePromise.catch(() => null)
    if (session.emailId && isDeleting(session.emailId)) return true
    if (isSavedByCard(session)) return saveAsNewDraft(draft)
    return save({ ...draft, payload: { ...payload, ...identifyDraft(session) } })
  }

  /** Saves the text as a new draft: the old one may have been opened and changed again. */
  const saveAsNewDraft = ({ content, payload, ...draft }: UnsavedDraft): Promise<boolean> => {
    const { emailId } = draft.session
    const session = { ...draft.session, emailId: null, draftId: null }
    const attachments = content.attachments?.map(file => (emailId ? copyFromDraft(file, emailId) : file))
    const copy = { ...content, attachments }
    const ownPayload = buildDraftPayload(payload.accountId, copy, session)
    return save({ ...draft, session, content: copy, payload: ownPayload })
  }

  /** Saves the open composer's text as a new draft, with which the composer goes on. */
  const switchToNewDraft = ({ session }: UnsavedDraft): Promise<boolean> => {
    if (session.emailId) composerRef.value?.copyFilesFromDraft(session.emailId)
    Object.assign(session, { emailId: null, draftId: null, forceSaveOnce: true })
    state.composerEmailId = null
    state.composerDraftId = null
    return triggerSave()
  }

  // No save runs during a send, as it would create the draft again. After a failure the composer is still there.
  watch(() => state.composerSending, runFoldedSave)

  const triggerSave = async (): Promise<boolean> => {
    const open = state.composerSending ? null : findOpenDraft()
    const draft = readUnsavedDraft(context, open)
    const orphan = draft ? null : readOrphanedDraft(context, open)
    // Save into another account, but keep the open composer: its account may be missing from only one answer.
    if (orphan) return saveWithoutWaiting(orphan)
    if (state.session && (state.composerSending || (draft && isSaveRunning(state.session)))) {
      state.session.pendingDirty = true
      return false
    }
    // While the agent's card saves the draft, neither text may replace the other.
    return draft !== null && (isSavedByCard(draft.session) ? switchToNewDraft(draft) : save(draft))
  }

  return {
    /** Saves the open draft. True when a save was started and has succeeded. */
    triggerSave,
    /** Saves the last text of a composer. Waits for no running save, and is false when the text is lost. */
    saveWithoutWaiting,
    saveAsNewDraft,

    /**
     * Call it when the open draft was deleted or replaced elsewhere. What the composer holds beyond its last save
     * becomes a new draft; false when that is nothing.
     */
    keepAsNewDraft(): boolean {
      const unsaved = state.composerSending ? null : readUnsavedDraft(context, findOpenDraft())
      if (unsaved) void switchToNewDraft(unsaved)
      return unsaved !== null
    },
  }
}
