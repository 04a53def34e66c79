// Tells the host what the user has changed, so that it saves the draft.

import { useTimeoutFn } from '@vueuse/core'
import { watch } from 'vue'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import type { ComposerContext } from '../composer-context.ts'
import { RECIPIENT_FIELDS } from '../recipients/chip-moves.ts'
import type { createGroupInCopy } from '../recipients/group-in-copy.ts'

const AUTOSAVE_DELAY_MS = 2000
/** Saves also while somebody writes without a pause, who must not lose all of it when the computer fails. */
const LONGEST_UNSAVED_MS = 10_000

export const createDraftChanges = (composer: ComposerContext<typeof createGroupInCopy>) => {
  const { inputs, emit, state, recipientRows, recipientsOf, actions } = composer

  const save = (): void => {
    stopTimers()
    emit('autosave')
  }
  const autosave = useTimeoutFn(save, AUTOSAVE_DELAY_MS, { immediate: false })
  const latestAutosave = useTimeoutFn(save, LONGEST_UNSAVED_MS, { immediate: false })
  const startTimers = (): void => {
    autosave.start()
    if (!latestAutosave.isPending.value) latestAutosave.start()
  }
  const stopTimers = (): void => {
    autosave.stop()
    latestAutosave.stop()
  }
  let isAutosaveHeld = false

  const reportChange = (isByUser: boolean): void => {
    if (state.priming) return
    state.isEdited ||= isByUser
    emit('dirty', isByUser)
    if (!inputs.disableAutoSave && !state.isSending) startTimers()
  }
  const reportEdit = (): void => {
    // During the fill this would make a draft of an answer that nobody has touched.
    if (!state.priming) actions.addGroupToCc()
    reportChange(true)
  }
  const describeFiles = (areInText: boolean): string =>
    state.attachments
      .filter(({ isInline = false }) => isInline === areInText)
      .map(({ clientId, status }) => `${clientId} ${status}`)
      .join()
  /** Watches synchronously, because one step of work can change the list for the server and for the user. */
  const watchFiles = (areInText: boolean, report: () => void) =>
    watch(
      () => describeFiles(areInText),
      () => state.suppressAttachmentsWatch || report(),
      { flush: 'sync' },
    )

  /** Describes people by address, because a name that the address book adds is no change by the user. */
  const describeHeader = () => [
    ...RECIPIENT_FIELDS.map(field => recipientsOf(field).map(bareAddressOf).join()),
    state.subject,
    state.fromIdentityKey,
  ]
  watch(() => JSON.stringify(describeHeader()), reportEdit)
  // Synchronous: a later report would take the names with which the draft was opened for typed ones.
  const describeOpenNames = () => RECIPIENT_FIELDS.map(field => recipientRows[field].value?.openName ?? '')
  watch(() => describeOpenNames().join('\n'), reportEdit, { flush: 'sync' })
  watchFiles(false, reportEdit)
  // The pictures of signature and quote arrive by themselves. One that the user adds changes the text as well.
  watchFiles(true, () => reportChange(false))

  composer.bodyEdited.on(() => {
    state.isBodyEdited = true
    reportEdit()
  })

  return {
    stopAutosave(): void {
      isAutosaveHeld = autosave.isPending.value
      stopTimers()
    },
    /** Call it for a message that was not sent after all: its last words are not saved yet. */
    resumeAutosave(): void {
      if (isAutosaveHeld) startTimers()
    },
  }
}
