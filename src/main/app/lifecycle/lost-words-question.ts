import { envProvider } from '#main/foundation/env-provider.ts'
import { t } from '#main/foundation/translations.ts'
import type { ShowMessageBox } from '#platform/windows/message-box.ts'
import type { QuitLoss } from '#shared/bridge/page-messages.ts'

const TITLES = {
  draft: 'mail.toast.draftNotSaved',
  send: 'main.unsentMail.notYet',
} as const

/** Asks whether to quit although mail would be lost. `label` names another action. */
export const confirmLoss = async (
  loss: QuitLoss,
  showMessageBox: ShowMessageBox,
  label = t('main.menu.quit', { name: envProvider.appName }),
): Promise<boolean> => {
  const options = {
    kind: 'warning',
    title: t(TITLES[loss]),
    buttons: [label, t('common.cancel')],
    defaultButton: 1,
  } as const
  return (await showMessageBox(options)).button === 0
}

/** Asks whether to sign out although a message was not sent. */
export const confirmUnsentMail = async (showMessageBox: ShowMessageBox): Promise<boolean> => {
  const { button } = await showMessageBox({
    kind: 'warning',
    title: t('main.unsentMail.title'),
    detail: t('main.unsentMail.detail'),
    buttons: [t('nav.signOut'), t('common.cancel')],
    defaultButton: 1,
  })
  return button === 0
}
