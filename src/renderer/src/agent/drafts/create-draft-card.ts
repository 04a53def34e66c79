// One draft of the agent that is open. A further section is a file with one `createX(card)` and a line below.

import { proxyRefs } from 'vue'
import { joinActions } from '#renderer/core/join-actions.ts'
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
import { createViewSent } from './view-sent.ts'

/** Watchers and listeners end with the calling scope. Refs are unwrapped, as on a store: do not destructure them. */
export const createDraftCard = (inputs: DraftCardInputs) => {
  const context = createDraftCardContext(inputs)
  const actions = joinActions(context, [
    createDraftSetup,
    createDraftParams,
    createRealDraft,
    createDraftSaving,
    createDraftElsewhere,
    createFileWriteBack,
    createEditLearning,
    createSendCheckDraft,
    createDraftSending,
    createViewSent,
  ])
  return proxyRefs({ ...context, ...actions })
}
