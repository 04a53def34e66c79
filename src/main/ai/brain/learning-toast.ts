// Tells the user what the assistant has learned from an edited draft: rarely, and not at all if they do not want it.

import { taggedLog } from '#main/foundation/tagged-log.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { EmailBrainDraftEditLearn } from '#shared/types/email-brain.ts'
import type { BrainContext, BrainUser } from './context.ts'

const log = taggedLog('[EmailBrain]')

export const learningToastOperations = ({ requireUser }: BrainContext) => ({
  /** Applies at once, whether the server stores it or not. */
  async setLearningToastSilenced({ silenced }: Readonly<{ silenced: boolean }>): Promise<void> {
    const user = requireUser()
    user.areToastsSilenced = silenced
    try {
      await user.api.setLearningToastSilenced(silenced)
    } catch (error) {
      log.info('learning-toast preference not stored', { silenced, err: error })
    }
  },
})

/** Never fails: until the server says otherwise, the messages are shown. */
export const loadToastPreference = async (user: BrainUser): Promise<void> => {
  const silenced = await user.api.getLearningToastSilenced()
  // The user's own choice in the meantime is newer.
  user.areToastsSilenced ??= silenced
}

export const showLearningToast = async (
  { events }: Pick<BrainContext, 'events'>,
  user: BrainUser,
  verdict: EmailBrainDraftEditLearn | null,
): Promise<void> => {
  if (!verdict?.learned) return
  // Unknown after a start without a network.
  if (user.areToastsSilenced === null) await loadToastPreference(user)
  if (user.over.aborted) return
  const { summaryMd: summary, whatChanged, sectionUpdatesApplied } = verdict
  const obstacle = obstacleOf(user, summary)
  if (!summary || obstacle) {
    log.info('learning-toast suppressed', { reason: obstacle })
    return
  }
  user.toasts.record()
  events.emit('learningToast', { summary, whatChanged, sectionUpdatesApplied, at: Date.now() })
  trackEvent('emailbrain_learning_toast_shown', {
    section_updates_applied: sectionUpdatesApplied,
    what_changed_count: whatChanged.length,
  })
}

const obstacleOf = (user: BrainUser, summary: string | null): string | undefined => {
  if (!summary) return 'no_summary (learned:true)'
  if (user.areToastsSilenced) return 'user_silenced'
  return user.toasts.allow() ? undefined : 'rate_limited'
}
