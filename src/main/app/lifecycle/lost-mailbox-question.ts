import { t } from '#main/foundation/translations.ts'
import type { ShowMessageBox } from '#platform/windows/message-box.ts'

/** Tells the user that no mail can be read, and asks whether to open the mailbox again. */
export const askToReopenMailbox = async (showMessageBox: ShowMessageBox): Promise<boolean> => {
  const { button } = await showMessageBox({
    kind: 'error',
    title: t('main.lostMailbox.title'),
    detail: t('main.lostMailbox.detail'),
    buttons: [t('main.lostMailbox.tryAgain'), t('main.lostMailbox.close')],
  })
  return button === 0
}
