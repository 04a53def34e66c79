import { t } from '#main/foundation/translations.ts'
import type { ShowMessageBox } from '#platform/windows/message-box.ts'

/** Asks whether to sign out although a message has not left. */
export const mayLeaveUnsentMail = async (showMessageBox: ShowMessageBox): Promise<boolean> => {
  const { button } = await showMessageBox({
    kind: 'warning',
    title: t('main.unsentMail.title'),
    detail: t('main.unsentMail.detail'),
    buttons: [t('nav.signOut'), t('common.cancel')],
    defaultButton: 1,
  })
  return button === 0
}
