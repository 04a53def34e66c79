// Tells the host what the user has changed, so that it saves the draft.

import { useTimeoutFn } from '@vueuse/core'
import { watch } from 'vue'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import type { ComposerContext } from '../composer-context.ts'
import { RECIPIENT_FIELDS } from '../recipients/chip-moves.ts'

const AUTOSAVE_DELAY_MS = 2000

export const createDraftChanges = ({ inputs, emit, state, recipientsOf }: ComposerContext) => {
  const autosave = useTimeoutFn(() => emit('autosave'), AUTOSAVE_DELAY_MS, { immediate: false })
  let isAutosaveHeld = false

  const reportChange = (): void => {
    if (state.priming) return
    emit('dirty')
    if (!inputs.disableAutoSave && !state.isSending) autosave.start()
  }

  /** By address: a name that the address book adds is no change by the user. */
  const describeHeader = () => [
    ...RECIPIENT_FIELDS.map(field => recipientsOf(field).map(bareAddressOf).join()),
    state.subject,
    state.fromIdentityKey,
  ]
  watch(() => JSON.stringify(describeHeader()), reportChange)
  watch(
    () => state.attachments.map(({ clientId, status }) => `${clientId} ${status}`).join(),
    () => state.suppressAttachmentsWatch || reportChange(),
    // The list can change for the server and for the user in one go.
    { flush: 'sync' },
  )

  return {
    onBodyEdited(): void {
      state.isBodyEdited = true
      reportChange()
    },
    stopAutosave(): void {
      isAutosaveHeld = autosave.isPending.value
      autosave.stop()
    },
    /** For a message that was not sent after all: its last words are not saved yet. */
    resumeAutosave(): void {
      if (isAutosaveHeld) autosave.start()
    },
  }
}
