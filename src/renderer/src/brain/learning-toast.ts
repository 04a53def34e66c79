// Tells the user what the assistant has learned from a draft that the user has edited. The main process decides when
// that is worth a toast.

import { useI18n } from 'vue-i18n'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { requestWorkspace } from '#renderer/core/shell-requests.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { distilSummary } from './toast-headline.ts'

const DISPLAY_MS = 8000

const TAG = '[EmailBrainLearningToast]'
const log = getLogger('EmailBrainLearningToast')

/** Called once, by the root of the window. */
export const useEmailBrainLearningToast = (): void => {
  const { t } = useI18n()
  const user = useUserScope()

  listenToMain(main =>
    main.emailBrain?.onLearningToast(({ summary, whatChanged, sectionUpdatesApplied }) => {
      log.info(
        `${TAG} show summary_len:${summary.length} what_changed:${whatChanged.length} sections_updated:${sectionUpdatesApplied}`,
      )
      user.showToast({
        tone: 'success',
        text: isolate(distilSummary(summary)),
        logKey: 'emailBrain.learningToast',
        duration: DISPLAY_MS,
        action: { label: t('emailbrain.learningToast.view'), onClick: () => requestWorkspace('brain') },
        secondaryAction: {
          icon: 'bell',
          label: t('emailbrain.learningToast.silence'),
          onClick: silence,
        },
      })
    }),
  )
}

const silence = async (): Promise<void> => {
  const result = await callMain(main => main.emailBrain?.setLearningToastSilenced({ silenced: true }))
  if (!result.success)
    log.warn(`${TAG} setLearningToastSilenced ipc failed err:${result.error.message || 'unknown'}`)
}
