import { envProvider } from '#main/foundation/env-provider.ts'
import { t } from '#main/foundation/translations.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { ShowMessageBox } from '#platform/windows/message-box.ts'

/** Asks whether to quit although words would be lost: a draft could not be stored, or a form is not saved. */
export const mayLoseDraft = async (
  showMessageBox: ShowMessageBox,
  window: PlatformWindow | undefined,
): Promise<boolean> => {
  const options = {
    kind: 'warning',
    title: t('calendar.scheduling.discardTitle'),
    buttons: [t('main.menu.quit', { name: envProvider.appName }), t('common.cancel')],
    defaultButton: 1,
  } as const
  return (await showMessageBox(options, window)).button === 0
}
