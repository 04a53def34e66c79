// Saves without being asked: when the application quits, when the card goes, and again after a failure.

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
/** Some saves fail for good, for example when the mailbox is gone. */
const MAX_RETRY_MS = 600_000

export const createAutomaticSaves = (card: DraftCardContext<Needed>) => {
  const { scope, state, isClosed, composer, actions } = card
  const openDrafts = useOpenDrafts()
  const isSameUser = openDrafts.fence()

  const saveLastWords = async (): Promise<void> => {
    if (!state.ready) return
    composer.value?.flushPendingForClose()
    await actions.saveDraft({ manual: false })
    await actions.waitForSaves()
  }
  listenToMain(main => main.app?.registerQuitDraftFlush(saveLastWords))
  // By itself, because a save can take longer than a quit waits for the answer.
  listenToMain(main =>
    main.app?.registerQuitDraftFlush(() => (state.uploading && !isClosed.value ? 'draft' : undefined)),
  )
  const saveUnsaved = () => actions.saveDraft({ manual: false })
  const leave = openDrafts.enter(scope, saveUnsaved, card.isUnsavedText)

  const saveAgain = async (): Promise<void> => {
    const options = { manual: false, isRetry: true }
    if (openDrafts.isLatest(scope, saveUnsaved)) return actions.saveDraft(options)
    // The card of a newer text goes on with the present draft, and these words get one of their own.
    const present = readVedovudDraftBinding(scope)
    actions.draftPersistence.restore(null)
    await actions.saveDraft(options)
    writeVedovudDraftBinding(scope, present)
  }

  const retrySave = async (): Promise<void> => {
    // The user may have gone on in Drafts since.
    if (openDrafts.isLatest(scope, saveUnsaved)) await actions.followServer()
    if (isSameUser() && !openDrafts.isTakenOver(scope, saveUnsaved)) await saveAgain()
  }
  // Without another change the words would stay on this device for as long as the card is open.
  whenServersAnswerAgain(() => void (state.saveState === 'error' && retrySave()))

  /** The agent may write the file anew, and then nothing else has the user's words. */
  const saveLater = (pauseMs = FIRST_RETRY_MS): void => {
    // The next user has no such draft, and it may have been sent or thrown away since.
    if (!isSameUser() || !actions.readUnsaved({ manual: false })) return
    const tryAgain = async (): Promise<void> => {
      await retrySave()
      if (state.saveState === 'error') saveLater(Math.min(2 * pauseMs, MAX_RETRY_MS))
    }
    openDrafts.tryLater(scope, tryAgain, pauseMs)
  }

  /** Reads the composer before it returns. Null when there is nothing to save. */
  const startLastSave = (): Promise<void> | null => {
    if (!state.ready || !isSameUser()) return null
    composer.value?.flushPendingForClose()
    const params = actions.readUnsaved({ manual: false })
    const uploads = isClosed.value ? null : composer.value?.untilUploadsEnd()
    if (!params && !uploads) return null
    if (uploads) openDrafts.followUploads(uploads)
    const finish = async () => {
      if (params) await actions.saveParams(params, { manual: false })
      const files = await uploads
      const complete = files?.length ? actions.readUnsaved({ manual: false }) : null
      if (complete && isSameUser()) await actions.saveParams(complete, { manual: false })
    }
    return finish()
  }

  return {
    /** The card goes. */
    saveBeforeLeaving(): void {
      const saving = startLastSave()
      if (!saving) return void leave()
      saving.catch(() => saveLater())
      // What could not be saved is tried again before the next message to the agent.
      void openDrafts.finishBeforeQuit(actions.followSave(saving.then(leave)))
    },
  }
}
