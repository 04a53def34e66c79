// Decides whether the message may leave now. If not, the user is told what is missing.

import { computed, watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { createAttachmentList } from '../attachments/attachment-list.ts'
import type { ComposerContext } from '../composer-context.ts'
import { RECIPIENT_FIELDS } from '../recipients/chip-moves.ts'
import type { createGroupInCopy } from '../recipients/group-in-copy.ts'
import { addrArraysEqual, bodyHasUserContent } from '../unedited-rule.ts'

export const createSendReadiness = (
  composer: ComposerContext<typeof createAttachmentList | typeof createGroupInCopy>,
) => {
  const { state, aiWrite, selectedAccount, actions } = composer

  const findOpenRow = () =>
    RECIPIENT_FIELDS.map(field => composer.recipientRows[field].value).find(row => row?.openName)
  let openNameError: string | null = null
  /**
   * Returns true, and moves the focus there, while a row holds a name for which nobody was picked, or a search for one
   * is still running. The message would leave without that person, and the user would believe that they get it.
   */
  const stopAtOpenName = (): boolean => {
    const row = findOpenRow()
    openNameError = row ? i18n.global.t('compose.aiRecipientUnresolved', { name: row.openName }) : null
    state.error = openNameError
    row?.focusInput()
    return row !== undefined || state.aiLookupsRunning > 0
  }
  watch(
    () => findOpenRow() === undefined,
    isSettled => {
      if (isSettled && state.error === openNameError) state.error = null
    },
  )

  return {
    canSend: computed(
      () =>
        selectedAccount.value !== null &&
        RECIPIENT_FIELDS.some(field => composer.recipientsOf(field).length > 0) &&
        (!state.bodyIsEmpty ||
          // Some people write all of a short message in the subject, but not when they let the assistant write.
          (state.subject.trim() !== '' && !composer.aiSession.isOpen) ||
          // A send accepts the text that the assistant shows.
          composer.aiSession.hasContent ||
          state.attachments.some(({ isInline }) => !isInline)) &&
        !actions.isUploading.value &&
        // Somebody who is found too late would not get the message.
        state.aiLookupsRunning === 0 &&
        // A failed file shows as such, and the message would leave without it.
        !state.attachments.some(({ status }) => status === 'failed') &&
        !state.isSending &&
        !state.hasLeft,
    ),

    stopAtOpenName,

    /**
     * Takes half-typed recipients and the assistant's text into the message. Returns whether it may still leave then.
     */
    commitForSend(): boolean {
      const people = RECIPIENT_FIELDS.map(field => state[field])
      const wasWriting = aiWrite.commitPending()
      const hasOthers = RECIPIENT_FIELDS.some(
        (field, row) => !addrArraysEqual(state[field], people[row] ?? []),
      )
      for (const field of RECIPIENT_FIELDS) composer.recipientRows[field].value?.flush()
      // The accepted answer can have added somebody.
      actions.addGroupToCc()
      const reason = hasOthers
        ? 'compose.aiChangedRecipients'
        : wasWriting && !bodyHasUserContent(aiWrite.serializeBody()) && 'compose.aiStillWriting'
      if (!reason) return true
      state.headerCollapsed = false
      state.error = i18n.global.t(reason)
      return false
    },
  }
}
