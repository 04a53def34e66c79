// Reports to the user why a change of mail or the opening of a message has failed.

import { computed } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isGroupOpUnsupportedError, refusalCodeOf, SNOOZE_IMMOVABLE_CODE } from '#shared/mail/refusals.ts'
import { messageOf } from '#shared/outside-values.ts'
import { imapUnsupportedI18nKey } from '../../account-rules.ts'
import type { EmailContext } from './context.ts'

/** The operations whose failures the list's error line shows, with their messages. */
const FAILURE_KEYS = {
  archiveBatch: 'mail.toast.archiveFailed',
  threadArchive: 'mail.toast.archiveFailed',
  deleteBatch: 'mail.toast.deleteFailed',
  threadTrash: 'mail.toast.deleteFailed',
  moveToFolderBatch: 'mail.toast.moveFailed',
  threadMove: 'mail.toast.moveFailed',
  markReadBatch: 'mail.toast.markReadFailed',
  toggleStarBatch: 'mail.toast.starFailed',
  markSpam: 'mail.toast.spamFailed',
  markNotSpam: 'mail.toast.spamUndoFailed',
  reportPhishing: 'mail.toast.phishingFailed',
} as const

export type ListChange = keyof typeof FAILURE_KEYS

export const changeErrors = ({ state, internal, user, log, setListError, clearListError }: EmailContext) => {
  const explainRefusal = (error: unknown): boolean => {
    const key = refusalKeyOf(error)
    if (key) user.showToast({ tone: 'error', text: i18n.global.t(key), logKey: key })
    return key !== null
  }

  /**
   * Tells why a message does not open. A refusal is explained in a toast, any other failure shows in the reading
   * pane.
   */
  const reportActionError = (error: unknown): void => {
    if (explainRefusal(error)) return
    log.warn(`[EmailStore] action failed reason:${messageOf(error)}`)
    state.detailError = i18n.global.t('mail.detail.loadFailed')
  }

  const reportListError = (operation: ListChange, error: unknown): void => {
    log.warn(`[EmailStore] ${operation} failed reason:${messageOf(error)}`)
    setListError(i18n.global.t(refusalKeyOf(error) ?? FAILURE_KEYS[operation]), 'mutation')
  }

  const attempt = async <Answer>(change: () => Promise<Answer>, report: (error: unknown) => void) => {
    const isSameUser = user.fence()
    try {
      const answer = await change()
      return isSameUser() ? answer : null
    } catch (error) {
      if (isSameUser()) report(error)
      return null
    }
  }

  return {
    reportActionError,
    /**
     * Runs a change. Null when it has failed, which the user has been told, or when the user has signed out
     * meanwhile. A refusal is explained in a toast.
     */
    attemptChange: <Answer>(operation: ListChange, change: () => Promise<Answer>) =>
      attempt(change, error => {
        if (!explainRefusal(error)) reportListError(operation, error)
      }),
    /** Like `attemptChange`, but shows every failure in the list's error line. */
    attemptListChange: <Answer>(operation: ListChange, change: () => Promise<Answer>) =>
      attempt(change, error => reportListError(operation, error)),
    reportListError,

    /** The text of the list's error line while it tells of a failed change. */
    listChangeError: computed(() => (internal.listErrorSource === 'mutation' ? state.listError : null)),
    dismissListError: clearListError,
  }
}

const refusalKeyOf = (error: unknown): string | null => {
  if (isGroupOpUnsupportedError(error)) return 'mail.toast.groupOpUnsupported'
  const isSnoozed = refusalCodeOf(error) === SNOOZE_IMMOVABLE_CODE
  return imapUnsupportedI18nKey(error) ?? (isSnoozed ? 'mail.snooze.immovable' : null)
}
