// Moves the mail that the user has left selected, one destination after the other.

import type {
  TidyApplyRequest,
  TidyApplyResult,
  TidyDestination,
  TidyFailure,
  TidyPlan,
  TidySelection,
} from '#shared/mail/tidy.ts'
import { bucketCount } from '#shared/telemetry/values.ts'
import { isNewFolderId } from './destinations.ts'
import { ensureFolder, ReservedFolderNameError } from './ensure-folder.ts'
import { moveTidied, type StoredTidyPlan, type TidyMoving } from './stored-plan.ts'

/**
 * `listWork` creates these, and leaves out destinations without mail, so the list of ids is not
 * empty.
 */
type Work = Readonly<{ destination: TidyDestination; emailIds: readonly string[] }>

type Outcome = Readonly<{
  /** The id of the real folder. Empty when there is none. */
  folderId: string
  moved: number
  pending: number
  failed: readonly TidyFailure[]
  hasCreated: boolean
}>

/**
 * Turns the selections into works, files them one at a time and adds up their outcomes. A work
 * that fails does not stop the next one, because `fileEmails` turns errors from creating the
 * folder or moving the mail into failed entries.
 */
export const applyTidyPlan = async (
  moving: TidyMoving,
  stored: StoredTidyPlan,
  { selections, requestId }: Omit<TidyApplyRequest, 'planId'>,
): Promise<TidyApplyResult> => {
  const { track, log } = moving
  const { planId, scope } = stored.plan
  const startMs = performance.now()
  const works = listWork(stored.plan, selections)
  track('mail_one_click_tidy_apply_started', {
    scope,
    group_count_bucket: bucketCount(selections.length),
    new_folder_count_bucket: bucketCount(selections.filter(({ folderId }) => isNewFolderId(folderId)).length),
  })

  const filed: (Outcome & Pick<Work, 'destination'>)[] = []
  // Has to run in sequence, because each work depends on the outcomes before it.
  for (const work of works) {
    // Once a work has left mail pending, all later ones are marked as held up. With pending counts
    // of 0, 2 and 0, the third work is the first to be marked.
    const isHeldUp = filed.some(({ pending }) => pending > 0)
    const outcome = await fileEmails(moving, stored, { ...work, isHeldUp })
    const { destination } = work
    filed.push({ ...outcome, destination })
    if (requestId)
      moving.pushProgress({
        requestId,
        phase: 'moving',
        planId,
        folderId: destination.id,
        folderName: destination.name,
        moved: outcome.moved,
        failed: outcome.failed.length,
        pending: outcome.pending,
        done: filed.length,
        total: works.length,
      })
  }

  const moved = filed.reduce((sum, outcome) => sum + outcome.moved, 0)
  const pending = filed.reduce((sum, outcome) => sum + outcome.pending, 0)
  const failed = filed.flatMap(outcome => outcome.failed)
  const createdFolders = filed.filter(outcome => outcome.hasCreated).length
  // Counts as failed only if something failed and nothing was moved or is pending. Three failed
  // and one pending is a success here, and so is a request that left no work at all.
  const hasFailed = failed.length > 0 && moved + pending === 0
  track(`mail_one_click_tidy_apply_${hasFailed ? 'failed' : 'succeeded'}`, {
    scope,
    moved_bucket: bucketCount(moved),
    failed_bucket: bucketCount(failed.length),
    pending_bucket: bucketCount(pending),
    created_folder_bucket: bucketCount(createdFolders),
    duration_ms: Math.round(performance.now() - startMs),
  })
  log.info('apply', { planId, moved, failed: failed.length, pending, createdFolders })
  // Pending mail counts as filed in this summary: 2 moved and 3 pending show as 5. A destination
  // where everything failed has a count of 0 and is left out.
  const destinations = filed
    .map(({ destination, folderId, ...outcome }) => ({
      folderName: destination.name,
      count: outcome.moved + outcome.pending,
      folderId,
    }))
    .filter(({ count }) => count > 0)
    .toSorted((one, other) => other.count - one.count)
  return { planId, moved, pending, failed, createdFolders, destinations }
}

/** Leaves out mail and destinations that are not in the plan. Each message is moved to one destination only. */
const listWork = (
  { destinationFolders = [], groups, unsure }: TidyPlan,
  selections: readonly TidySelection[],
): readonly Work[] => {
  const movable = new Set([...groups.flatMap(group => group.emails), ...unsure].map(({ emailId }) => emailId))
  return selections.flatMap(({ folderId, emailIds }) => {
    const destination = destinationFolders.find(({ id }) => id === folderId)
    // A plan without `destinationFolders`, such as an empty or blocked one, ends here for every
    // selection.
    if (!destination) return []
    // `delete` returns true only the first time, so this both checks that the message is in the
    // plan and takes it out. If one selection lists a and b, and the next b and c, the second gets
    // only c.
    const taken = emailIds.filter(id => movable.delete(id))
    return taken.length > 0 ? [{ destination, emailIds: taken }] : []
  })
}

const fileEmails = async (
  moving: TidyMoving,
  stored: StoredTidyPlan,
  { destination, emailIds, isHeldUp }: Work & Readonly<{ isHeldUp: boolean }>,
): Promise<Outcome> => {
  const { planId, sourceFolderId } = stored.plan
  // Reports every message of this work as failed for the same reason.
  const failAll = (folderId: string, reason: TidyFailure['reason'], hasCreated = false): Outcome => ({
    folderId,
    moved: 0,
    pending: 0,
    failed: emailIds.map(emailId => ({ emailId, folderId, reason })),
    hasCreated,
  })

  // An existing destination already has the id of a real folder. For a new one the id stands only
  // in the plan, and `ensureFolder` has to supply the real one before anything moves.
  let target = { id: destination.id, isCreated: false }
  if (destination.isNew) {
    try {
      target = await ensureFolder(moving, stored, destination)
    } catch (error) {
      const isReserved = error instanceof ReservedFolderNameError
      moving.log.warn('create folder failed', { planId, reserved: isReserved, msg: error })
      // There is no folder to name, so the id is empty in the outcome and in each failure.
      return failAll('', isReserved ? 'reserved_folder_name' : 'create_folder_failed')
    }
  }

  const folderId = target.id
  try {
    const { moved, pending, failed } = await moveTidied(moving, stored, {
      emailIds,
      from: sourceFolderId,
      to: folderId,
      isHeldUp,
    })
    // Adds to what was recorded for this folder earlier; replacing the list would forget those
    // messages. Pending mail is recorded as well, but failed mail is not.
    stored.applied.set(folderId, [...(stored.applied.get(folderId) ?? []), ...moved, ...pending])
    return {
      folderId,
      moved: moved.length,
      pending: pending.length,
      failed: failed.map(({ emailId, reason }) => ({ emailId, folderId, reason })),
      hasCreated: target.isCreated,
    }
  } catch (error) {
    moving.log.warn('apply batch failed', { planId, msg: error })
    // The folder stays counted as created even though its mail could not be moved.
    return failAll(folderId, 'enqueue_failed', target.isCreated)
  }
}
