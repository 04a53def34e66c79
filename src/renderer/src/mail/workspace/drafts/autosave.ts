// Saves the draft of the open composer. One save runs at a time, and what is asked for meanwhile becomes one more with
// the newest text.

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

  /** Another message that the user has chosen takes the composer's place once it has been read. */
  const selectOpenDraft = async (): Promise<void> => {
    if (!state.session || store.detailLoading) return
    const { emailId, mode, originMail } = state.session
    if (emailId === store.selectedEmailId) return
    // Nothing is written yet, so it has no line in the list.
    if (!emailId) return store.clearSelection()
    store.markSelectedById(emailId, mode === 'new' ? null : (originMail?.threadId ?? null))
    await nextTick()
    list.value?.scrollSelectedIntoView()
  }
  // It could not be read. The buttons above the composer must not mean it.
  watch(() => store.detailLoading, selectOpenDraft)

  const save = async (draft: UnsavedDraft): Promise<boolean> => {
    const { session, content, payload } = draft
    const isCurrent = () => state.session === session
    const { openNames } = content
    const isSameUser = user.fence()
    const request = mail.upsertDraft(payload)
    if (payload.emailId) {
      // The server can still take an earlier save while the user opens the draft again.
      if (openNames) keepOpenNames(payload.emailId, openNames)
      session.updateInFlight = true
      startSave(payload.emailId, request)
    } else session.firstSavePromise = request
    if (isCurrent()) state.composerSaveStatus = 'saving'
    try {
      const saved = actions.findPresentIds(await request)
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

  /** The main process keeps the order of a draft's saves. Before the first one has answered, it knows no draft. */
  const saveBesideOthers = async (draft: UnsavedDraft): Promise<boolean> => {
    const { session, payload } = draft
    if (session.firstSavePromise) await session.firstSavePromise.catch(() => null)
    if (session.emailId && isDeleting(session.emailId)) return true
    if (isSavedByCard(session)) return saveAgain(draft)
    return save({ ...draft, payload: { ...payload, ...identifyDraft(session) } })
  }

  /** As a draft of its own: the old one may have been opened and changed again. */
  const saveAgain = ({ content, payload, ...draft }: UnsavedDraft): Promise<boolean> => {
    const { emailId } = draft.session
    const session = { ...draft.session, emailId: null, draftId: null }
    const attachments = content.attachments?.map(file => (emailId ? copyFromDraft(file, emailId) : file))
    const copy = { ...content, attachments }
    const ownPayload = buildDraftPayload(payload.accountId, copy, session)
    return save({ ...draft, session, content: copy, payload: ownPayload })
  }

  /** The open composer goes on with a draft of its own. */
  const saveApart = ({ session }: UnsavedDraft): Promise<boolean> => {
    if (session.emailId) composerRef.value?.copyFilesFromDraft(session.emailId)
    Object.assign(session, { emailId: null, draftId: null, forceSaveOnce: true })
    state.composerEmailId = null
    state.composerDraftId = null
    return triggerSave()
  }

  // A save behind a send would make the draft anew. When the send has failed, the composer is still there.
  watch(() => state.composerSending, runFoldedSave)

  const triggerSave = async (): Promise<boolean> => {
    const open = state.composerSending ? null : findOpenDraft()
    const draft = readUnsavedDraft(context, open)
    const orphan = draft ? null : readOrphanedDraft(context, open)
    // The open composer stays as it is: the mailbox may only be missing from one answer of the server.
    if (orphan) return saveBesideOthers(orphan)
    if (state.session && (state.composerSending || (draft && isSaveRunning(state.session)))) {
      state.session.pendingDirty = true
      return false
    }
    // Neither text may replace the other.
    return draft !== null && (isSavedByCard(draft.session) ? saveApart(draft) : save(draft))
  }

  return {
    /** True when the save that it has started has succeeded. */
    triggerSave,
    /** For the last text of a composer. Waits for no running save, and is false when the text is lost. */
    saveBesideOthers,
    saveAgain,

    /**
     * The mailbox has lost the open draft. What the composer holds beyond it becomes a draft of its own; false when that
     * is nothing.
     */
    keepAsNewDraft(): boolean {
      const unsaved = state.composerSending ? null : readUnsavedDraft(context, findOpenDraft())
      if (unsaved) void saveApart(unsaved)
      return unsaved !== null
    },
  }
}
