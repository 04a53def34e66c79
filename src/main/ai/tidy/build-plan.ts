/*
 * Builds a plan for sorting the mail of one folder, without moving anything. It reads a limited
 * window of local mail, has the messages classified, and groups them by destination. Cancellation
 * is polled through a callback: it silences progress and stops further batches, but the promise
 * still resolves with a plan.
 */
import type { LocalWindow, LocalWindowRequest } from '#main/mail/mailbox/lists/local-window.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import type { TidyPlan, TidyPlanRequest, TidyProgressEvent } from '#shared/mail/tidy.ts'
import type { Account } from '#shared/types/account.ts'
import type { Log } from '#shared/types/log.ts'
import { classifyEmails, groupVerdicts } from './classify.ts'
import type { PlannedDestinations } from './destinations.ts'
import { TIDY_WINDOW_MAX, tidyWindowStart } from './scope-window.ts'

export type ListLocal = (request: LocalWindowRequest) => Promise<LocalWindow>

export type Planning = TidyPlanRequest &
  PlannedDestinations &
  Readonly<{
    planId: string
    account: Account
    /** Mail that is also in one of these folders counts as filed. */
    filedFolderIds: readonly string[]
    listLocal: ListLocal
    backend: BackendAccess
    now: number
    log: Log
    isCancelled: () => boolean
    pushProgress: (event: TidyProgressEvent) => void
  }>

/** Only a plan with `destinationFolders` can be applied. The result of a cancelled plan is to be ignored. */
export const buildTidyPlan = async (planning: Planning): Promise<TidyPlan> => {
  const { planId, accountId, folderId, scope, requestId, destinations, rejectedNames } = planning
  const { account, backend, log, isCancelled } = planning
  // The base of every result. The rejected folder names are part of it, so they are reported even
  // if the plan stays empty or is blocked.
  const empty: TidyPlan = {
    planId,
    accountId,
    sourceFolderId: folderId,
    scope,
    groups: [],
    unsure: [],
    classified: 0,
    hasMore: false,
    ...(rejectedNames.length > 0 && { rejectedFolderNames: rejectedNames }),
  }
  const { emails, capped } = await planning.listLocal({
    accountId,
    folderId,
    sinceTs: tidyWindowStart(scope, planning.now),
    limit: TIDY_WINDOW_MAX,
    excludeFolderIds: planning.filedFolderIds,
  })
  const total = emails.length
  // The list was awaited, so a cancellation may have arrived meanwhile. An empty window also ends
  // here and costs no request.
  if (total === 0 || isCancelled()) return empty

  const onProgress = (done: number): void => {
    if (!isCancelled()) planning.pushProgress({ requestId, phase: 'classifying', done, total })
  }
  onProgress(0)
  const answer = await classifyEmails({
    account,
    emails,
    destinations,
    backend,
    log,
    isCancelled,
    onProgress,
  })
  if ('blocked' in answer) {
    log.warn('plan blocked', { accountId, reason: answer.blocked })
    // Verdicts from batches that did finish are dropped, and without `destinationFolders` nothing
    // can be applied.
    return { ...empty, blocked: answer.blocked }
  }
  // Without destinations no batch runs and no progress is reported, so this brings the count to
  // the total in that case too.
  onProgress(total)
  return {
    ...empty,
    ...groupVerdicts(emails, destinations, answer.verdicts),
    classified: total,
    hasMore: capped,
    destinationFolders: destinations,
  }
}
