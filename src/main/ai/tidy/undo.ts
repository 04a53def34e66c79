// Moves the mail of a plan back to its original folder. Folders that were created for it are kept.

import type { TidyUndoResult } from '#shared/mail/tidy.ts'
import { bucketCount } from '#shared/telemetry/values.ts'
import { moveTidied, type StoredTidyPlan, type TidyMoving } from './stored-plan.ts'

/** Mail that could not be moved stays in the plan, so that another undo tries it again. */
export const undoTidyPlan = async (moving: TidyMoving, stored: StoredTidyPlan): Promise<TidyUndoResult> => {
  const { track, log } = moving
  const { applied, plan } = stored
  const { planId, sourceFolderId } = plan
  const count = [...applied.values()].flat().length
  if (count === 0) return { planId, restored: 0, failed: 0, pending: 0 }
  track('mail_one_click_tidy_undo_started', { count_bucket: bucketCount(count) })

  let [restored, failed, pending] = [0, 0, 0]
  for (const [folderId, emailIds] of [...applied]) {
    let kept = emailIds
    try {
      const outcome = await moveTidied(moving, stored, {
        emailIds,
        from: folderId,
        to: sourceFolderId,
        isHeldUp: pending > 0,
      })
      restored += outcome.moved.length
      pending += outcome.pending.length
      kept = outcome.failed.map(({ emailId }) => emailId)
    } catch (error) {
      log.warn('undo batch failed', { planId, msg: error })
    }
    failed += kept.length
    if (kept.length > 0) applied.set(folderId, kept)
    else applied.delete(folderId)
  }

  const hasFailed = failed > 0 && restored + pending === 0
  track(`mail_one_click_tidy_undo_${hasFailed ? 'failed' : 'succeeded'}`, {
    restored_bucket: bucketCount(restored),
    failed_bucket: bucketCount(failed),
    pending_bucket: bucketCount(pending),
  })
  log.info('undo', { planId, restored, failed, pending })
  return { planId, restored, failed, pending }
}
