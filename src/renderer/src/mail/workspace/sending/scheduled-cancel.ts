// Cancels a scheduled message. Its text goes back to Drafts.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type { ToastTone } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { CancelScheduledOutcome } from '#shared/types/scheduled-email.ts'
import type { WorkspaceContext } from '../workspace-context.ts'

/**
 * The textKey is translated at the moment the toast is shown, while logKey is passed on as it
 * stands.
 */
type Notice = Readonly<{ tone: ToastTone; textKey: string; logKey: string }>

/**
 * Builds both keys from one name unless the log uses another. For example, ('error',
 * 'cancelFailed', 'failed') gives mail.scheduled.toast.cancelFailed and
 * mail.scheduled.cancel.failed.
 */
const notice = (tone: ToastTone, text: string, logName = text): Notice => ({
  tone,
  textKey: `mail.scheduled.toast.${text}`,
  logKey: `mail.scheduled.cancel.${logName}`,
})

/** The toast for each outcome. None for a message that is gone: its row disappears too. */
const NOTICES: Partial<Record<CancelScheduledOutcome, Notice>> = {
  cancelled: notice('success', 'movedToDrafts'),
  alreadySent: notice('info', 'alreadySent'),
  sendingNow: notice('info', 'sendingNow'),
  sendFailed: notice('error', 'sendFailed'),
  notCancelableOther: notice('info', 'notCancelable'),
  error: notice('error', 'cancelFailed', 'failed'),
}
/**
 * This notice and the next depend on a flag beside the outcome, so they cannot be entries of
 * NOTICES, which is keyed by the outcome alone.
 */
const RETREAT_FAILED = notice('error', 'retreatFailed')
const FAILED_INTO_DRAFTS = notice('warn', 'sendFailedInDrafts', 'sendFailed')

export const createScheduledCancel = ({ store }: WorkspaceContext) => {
  const user = useUserScope()
  const { track } = useTracking()
  // Holds the ids whose cancel is still running. A repeated request for the same id is dropped,
  // while other ids can run at the same time.
  const cancellingIds = new Set<string>()

  return {
    async onCancelScheduled(scheduledActionId: string): Promise<void> {
      if (cancellingIds.has(scheduledActionId)) return
      cancellingIds.add(scheduledActionId)
      // Taken before the wait, so that no toast appears if the user has changed by the time the
      // answer arrives.
      const isSameUser = user.fence()
      try {
        track('mail_scheduled_cancel_started')
        const { outcome, retreatFailed, isInDrafts } = await store.cancelScheduledEmail(scheduledActionId)
        // The flags come before the table, which would report a move to Drafts even when that move
        // has failed. An outcome without an entry gives undefined, and so no toast.
        const shown =
          outcome === 'cancelled' && retreatFailed
            ? RETREAT_FAILED
            : outcome === 'sendFailed' && isInDrafts
              ? FAILED_INTO_DRAFTS
              : NOTICES[outcome]
        if (shown && isSameUser()) {
          const { tone, textKey, logKey } = shown
          user.showToast({ tone, text: i18n.global.t(textKey), logKey })
        }
        track('mail_scheduled_cancel_finished', { outcome, retreat_failed: retreatFailed })
      } finally {
        // Runs after a rejection too. Otherwise the id would stay in the set and each later
        // attempt would return at once.
        cancellingIds.delete(scheduledActionId)
      }
    },
  }
}
