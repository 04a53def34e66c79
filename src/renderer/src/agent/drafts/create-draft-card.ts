// Assembles the card of an open draft from its sections. Each section builds on those above it.

import { proxyRefs } from 'vue'
import { joinActions } from '#renderer/core/join-actions.ts'
import { createAutomaticSaves } from './automatic-saves.ts'
import { createDraftCardContext, type DraftCardInputs } from './card-context.ts'
import { createDraftElsewhere } from './draft-elsewhere.ts'
import { createDraftParams } from './draft-params.ts'
import { createDraftSaving } from './draft-saving.ts'
import { createDraftSending } from './draft-sending.ts'
import { createDraftSetup } from './draft-setup.ts'
import { createEditLearning } from './edit-learning.ts'
import { createFileWriteBack } from './file-write-back.ts'
import { createRealDraft } from './real-draft.ts'
import { createSendCheckDraft } from './send-check-draft.ts'
import { createStoredDraft } from './stored-draft.ts'
import { createViewSent } from './view-sent.ts'

/** Watchers and listeners end with the calling scope. Refs are unwrapped as in a store, so do not destructure the result. */
export const createDraftCard = (inputs: DraftCardInputs) => {
  const context = createDraftCardContext(inputs)
  const actions = joinActions(context, [
    createFileWriteBack,
    createEditLearning,
    createRealDraft,
    createDraftParams,
    createStoredDraft,
    createDraftSaving,
    createDraftElsewhere,
    createAutomaticSaves,
    createSendCheckDraft,
    createDraftSending,
    createViewSent,
    createDraftSetup,
  ])
  return proxyRefs({ ...context, ...actions })
}
