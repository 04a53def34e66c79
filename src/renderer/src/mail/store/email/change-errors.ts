import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isGroupOpUnsupportedError, refusalCodeOf, SNOOZE_IMMOVABLE_CODE } from '#shared/mail/refusals.ts'
import { messageOf } from '#shared/outside-values.ts'
import { imapUnsupportedI18nKey } from '../../account-rules.ts'
import type { EmailContext } from './context.ts'

export const changeErrors = ({ state, user, log }: EmailContext) => ({
  /** A refusal is explained in a toast. Any other failure shows in the reading pane. */
  reportActionError(error: unknown): void {
    const key = refusalKeyOf(error)
    if (key) {
      user.showToast({ tone: 'error', text: i18n.global.t(key), logKey: key })
      return
    }
    log.warn(`[EmailStore] action failed reason:${messageOf(error)}`)
    state.detailError = i18n.global.t('mail.detail.loadFailed')
  },
})

const refusalKeyOf = (error: unknown): string | null => {
  if (isGroupOpUnsupportedError(error)) return 'mail.toast.groupOpUnsupported'
  const isSnoozed = refusalCodeOf(error) === SNOOZE_IMMOVABLE_CODE
  return imapUnsupportedI18nKey(error) ?? (isSnoozed ? 'mail.snooze.immovable' : null)
}
