// Saves a draft automatically: when the application quits, when the card closes, and again after a failure.

import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { listenToMain } from '#renderer/core/bridge.ts'
import type { DraftCardContext } from './card-context.ts'
import { readVedovudDraftBinding, writeVedovudDraftBinding } from './draft-binding.ts'
import type { createDraftElsewhere } from './draft-elsewhere.ts'
import type { createDraftSaving } from './draft-saving.ts'
import { useOpenDrafts } from './open-drafts.ts'
import type { createRealDraft } from './real-draft.ts'

type Needed = typeof createRealDraft | typeof createDraftSaving | typeof createDraftElsewhere

const FIRST_RETRY_MS = 15_000
/** Limits the pauses. Some saves never succeed, for example when the account was removed. */
const MAX_RETRY_MS = 600_000

export const createAutomaticSaves = (card: DraftCardContext<Needed>) => {
  const { scope, state, isClosed, composer, actions } = card
  const openDrafts = useOpenDrafts()
  const isSameUser = openDrafts.fence()

  const saveLatestText = async (): Promise<void> => {
    if (!state.ready) return
    composer.value?.flushPendingForClose()
    await actions.saveDraft({ manual: false })
    await actions.waitForSaves()
  }
  listenToMain(main => main.app?.registerQuitDraftFlush(saveLatestText))
  // Registered separately, because the quit waits only for a limited time, and the save above can take longer.
  listenToMain(main =>
    main.app?.registerQuitDraftFlush(() => (state.uploading && !isClosed.value ? 'draft' : undefined)),
  )
  const saveUnsaved = () => actions.saveDraft({ manual: false })
  const unregisterCard = openDrafts.registerCard(scope, saveUnsaved, card.isUnsavedText)

  const saveAgain = async (): Promise<void> => {
    const options = { manual: false, isRetry: true }
    if (openDrafts.isLatest(scope, saveUnsaved)) return actions.saveDraft(options)
    // The card that shows a newer text keeps the present draft. This text gets a draft of its own.
    const present = readVedovudDraftBinding(scope)
    actions.draftPersistence.restore(null)
    await actions.saveDraft(options)
    writeVedovudDraftBinding(scope, present)
  }

  const retrySave = async (): Promise<void> => {
    // In the meantime the user may have edited the draft in Drafts.
    if (openDrafts.isLatest(scope, saveUnsaved)) await actions.loadChangesFromDrafts()
    if (isSameUser() && !openDrafts.isTakenOver(scope, saveUnsaved)) await saveAgain()
  }
  // Without this, the text would stay on this device until the user changes something.
  whenServersAnswerAgain(() => void (state.saveState === 'error' && retrySave()))

  /** Retries a failed save after the card has closed. If the agent rewrites the file, the user's text exists nowhere else. */
  const saveLater = (pauseMs = FIRST_RETRY_MS): void => {
    // The next user has no such draft, and the draft may have been sent or discarded in the meantime.
    if (!isSameUser() || !actions.readUnsaved({ manual: false })) return
    const tryAgain = async (): Promise<void> => {
      await retrySave()
      if (state.saveState === 'error') saveLater(Math.min(2 * pauseMs, MAX_RETRY_MS))
    }
    openDrafts.scheduleRetry(scope, tryAgain, pauseMs)
  }

  /** Reads the composer before it returns. Returns null when there is nothing to save. */
  const startLastSave = (): Promise<void> | null => {
    if (!state.ready || !isSameUser()) return null
    composer.value?.flushPendingForClose()
    const params = actions.readUnsaved({ manual: false })
    const uploads = isClosed.value ? null : composer.value?.waitForUploads()
    if (!params && !uploads) return null
    if (uploads) openDrafts.trackUploads(uploads)
    const finish = async () => {
      if (params) await actions.saveParams(params, { manual: false })
      const files = await uploads
      const complete = files?.length ? actions.readUnsaved({ manual: false }) : null
      if (complete && isSameUser()) await actions.saveParams(complete, { manual: false })
    }
    return finish()
  }

  return {
    /** Called when the card closes. */
    saveBeforeLeaving(): void {
      const saving = startLastSave()
      if (!saving) return void unregisterCard()
      saving.catch(() => saveLater())
      // If this save fails, it is tried again before the next message to the agent.
      void openDrafts.finishBeforeQuit(actions.trackSave(saving.then(unregisterCard)))
    },
  }
}
