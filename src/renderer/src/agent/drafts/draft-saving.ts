// Saves the draft of the card in the mailbox and in the agent's file, and discards it.

import { nextTick } from 'vue'
import { leavesFilesBehind } from '#renderer/compose/left-draft.ts'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { AgentDraftParams, DraftCardContext } from './card-context.ts'
import type { createDraftParams } from './draft-params.ts'
import type { createEditLearning } from './edit-learning.ts'
import { clearDraftTerminal, markDraftTerminal } from './end-states.ts'
import type { createFileWriteBack } from './file-write-back.ts'
import { useOpenDrafts } from './open-drafts.ts'
import type { createRealDraft } from './real-draft.ts'
import { trackDraftSave } from './save-gate.ts'
import type { createStoredDraft } from './stored-draft.ts'

type SaveOptions = Readonly<{
  manual?: boolean
  force?: boolean
  /** The user has already been told about the failure. */
  isRetry?: boolean
}>

type Needed =
  | typeof createDraftParams
  | typeof createRealDraft
  | typeof createFileWriteBack
  | typeof createEditLearning
  | typeof createStoredDraft

export const createDraftSaving = (card: DraftCardContext<Needed>) => {
  const { scope, state, isClosed, composer, log, actions } = card
  const { t } = i18n.global
  const { track } = useTracking()
  const openDrafts = useOpenDrafts()
  const isSameUser = openDrafts.fence()
  let saveBarrier: Promise<unknown> = Promise.resolve()
  /** Identifies a text from Drafts that is only missing from the agent's file. */
  let unrecordedKey: string | null = null

  const showFailure = (error: unknown, stage: string): void => {
    if (!isSameUser()) return
    const failure = error instanceof Error ? error : String(error)
    const text = localizedFailure(failure, t('compose.errSaveFailed'), '[AgentComposerHost]', stage)
    openDrafts.showFailure(scope, 'save', text, 'compose.errSaveFailed')
  }

  const isUnchanged = (params: AgentDraftParams): boolean =>
    // Not every difference is an edit: a signature may load late, or a recipient's name.
    !state.isEdited || (state.saveRequests === 0 && saveKeyOf(params) === state.saveBaseline)

  const describeOutcome = (): void => {
    if (state.saveRequests > 0) state.saveState = 'saving'
    else if (state.saveState !== 'error') {
      const params = actions.buildParams()
      state.saveState = params && saveKeyOf(params) === state.saveBaseline ? 'saved' : 'idle'
    }
  }

  const reportManualSave = (params: AgentDraftParams): void => {
    track('compose_draft_saved', { surface: 'agent', platform: card.platformOf(params.email) })
    const logKey = 'composer.draftSaved'
    openDrafts.showToast({ tone: 'success', text: t('composer.draftSaved'), duration: 4000, logKey })
  }

  /** Reads the text before any account is connected. Then only this device and the file can store it. */
  const readWithoutMailbox = (): AgentDraftParams | null => {
    const words = composer.value?.snapshot()
    return words ? { ...words, email: '', contentType: 'html' } : null
  }

  /** Reads the composer immediately, so that it may close right afterwards. Returns null when there is nothing to save. */
  const readUnsaved = ({ manual = true, force = false }: SaveOptions): AgentDraftParams | null => {
    if (isClosed.value || state.discarding || state.sendState === 'sending') return null
    if (manual && state.uploading) return null
    const params = actions.buildParams()
    const words = !params && state.isEdited && readWithoutMailbox()
    if (words) actions.keepOnDevice(words)
    return params && (manual || force || !isUnchanged(params)) ? params : null
  }

  /** Rejects when the save has failed. By then the user has been told. */
  const saveParams = async (
    params: AgentDraftParams,
    { manual = true, isRetry = false }: SaveOptions,
  ): Promise<void> => {
    const accepted = composer.value?.peekAiDraftBaseline() ?? null
    const before = { accepted, baseline: accepted?.aiHtml ?? state.agentDraftBaseline }
    state.saveRequests++
    state.saveState = 'saving'
    actions.keepOnDevice(params)
    try {
      await actions.verifyIdentity()
      const saved = await actions.draftPersistence.save({ ...params, autoSave: !manual })
      state.saveBaseline = saveKeyOf(saved)
      openDrafts.withdrawFailure(scope, 'save')
      if (!manual) return
      actions.recordCommittedAgentDraftEdit(params, 'save', before)
      reportManualSave(params)
    } catch (error) {
      // The next save tries again even with an unchanged text, because the agent gets no messages until a save works.
      Object.assign(state, { saveState: 'error', isEdited: true, saveBaseline: null })
      if (!isRetry) showFailure(error, 'draft_save')
      throw error
    } finally {
      state.saveRequests--
      describeOutcome()
    }
  }

  /** Registers a running save. A message to the agent waits for it, and is held back if it fails. */
  const trackSave = (saving: Promise<unknown>): Promise<unknown> => {
    saveBarrier = Promise.allSettled([saveBarrier, saving])
    trackDraftSave(scope.projectId, scope.path, saving)
    return saveBarrier
  }

  /** `manual` defaults to true. `force` also saves an unchanged draft. Never rejects. */
  const saveDraft = async (options: SaveOptions = {}): Promise<void> => {
    const params = readUnsaved(options)
    if (!params) return
    const saving = saveParams(params, options)
    void trackSave(saving)
    await saving.catch(() => undefined)
  }

  /** Writes the text to the agent's file, which is what the agent reads. */
  const recordMailboxText = async (params: AgentDraftParams): Promise<void> => {
    try {
      await actions.recordText(params)
    } catch (error) {
      // The next save tries again.
      Object.assign(state, { isEdited: true, saveBaseline: null })
      unrecordedKey = saveKeyOf(params)
      throw error
    }
  }

  /** Resolves when every save that has begun so far has ended. Never rejects. */
  const waitForSaves = async (): Promise<void> => void (await saveBarrier)

  return {
    readUnsaved,
    saveParams,
    trackSave,
    saveDraft,
    waitForSaves,

    hasUnsavedChanges(): boolean {
      const params = actions.buildParams()
      if (state.uploading || !params) return state.uploading
      return saveKeyOf(params) !== unrecordedKey && !isUnchanged(params)
    },

    onBaselineReady(): void {
      const params = actions.buildParams()
      if (params && (state.mailboxDraft || !card.isUnsavedText)) state.saveBaseline ??= saveKeyOf(params)
      try {
        state.agentDraftBaseline ??= composer.value?.snapshot().body ?? null
      } catch (error) {
        log.warn(`[EmailBrain] baseline snapshot threw err:${messageOf(error)}`)
      }
      if (state.mailboxDraft) {
        if (params && state.isFileBehind) void trackSave(recordMailboxText(params))
        return
      }
      if (!card.isUnsavedText) return
      openDrafts.cancelRetry(scope)
      state.isEdited = true
      void saveDraft({ manual: false })
    },

    /** Pictures that are taken over from the answered message do not count as edits. */
    onInheritanceDone(): void {
      if (state.mailboxDraft) return
      try {
        state.agentDraftBaseline = composer.value?.snapshot().body ?? null
      } catch (error) {
        log.warn(`[EmailBrain] post-inherit snapshot threw err:${messageOf(error)}`)
      }
    },

    /** Removes the draft from the old account before it is saved in the new one. */
    async onSenderChange(): Promise<void> {
      if (state.senderSwitching || isClosed.value || state.discarding) return
      state.senderSwitching = true
      // Checked now, because a picture that cannot be read may be gone when an earlier save ends.
      state.formerHoldsFiles = composer.value ? leavesFilesBehind(composer.value) : null
      const switchMailbox = async () => {
        // By then, the composer has inserted the signature of the new sender.
        await nextTick()
        const params = readUnsaved({ manual: false, force: true })
        if (params) await saveParams(params, { manual: false })
      }
      await trackSave(switchMailbox())
      state.senderSwitching = false
    },

    async discardDraft(): Promise<void> {
      if (isClosed.value || state.discarding || state.sendState === 'sending') return
      state.discarding = true
      try {
        const params = actions.buildParams() ?? readWithoutMailbox()
        await waitForSaves()
        await actions.verifyIdentity()
        await actions.draftPersistence.discard()
        card.finish({ kind: 'discarded' })
        markDraftTerminal(scope.projectId, scope.path, 'discarded')
        if (!params) return
        await actions.writeBackFile(params, { sent: false, discardedAt: new Date().toISOString() })
        // The newer text in the file is still an open draft.
        if (state.superseded) clearDraftTerminal(scope.projectId, scope.path)
      } catch (error) {
        showFailure(error, 'draft_discard')
      } finally {
        state.discarding = false
      }
    },
  }
}

/** Two drafts have the same key if saving them would write the same text. Ignores ids that change with every save. */
const saveKeyOf = (params: AgentDraftParams): string => {
  const { accountId, fromAddress, to, cc, bcc, openNames, subject, body, includeOriginal, attachments } =
    params
  return JSON.stringify([
    [accountId, fromAddress ?? null, to, cc, bcc, openNames, subject, body, includeOriginal ?? false],
    attachments?.map(describeAttachment) ?? null,
  ])
}

const describeAttachment = (entry: ComposeAttachmentRef): readonly unknown[] => [
  entry.filename,
  entry.size,
  entry.isInline ?? false,
  entry.contentId ?? null,
  entry.storageUrl ?? entry.pageUrl ?? null,
  entry.originAttachmentId ?? null,
  entry.orvistoFileId ?? entry.orvistoPath ?? null,
]
