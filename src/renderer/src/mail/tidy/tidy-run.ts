// Runs a tidy-up from the first question to its undo. Answers that come after the popover was closed are ignored, but
// mail that is being moved goes on, and a toast reports the result.

import { tryOnScopeDispose } from '@vueuse/core'
import { shallowReactive } from 'vue'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import type { TidyPlan } from '#shared/mail/tidy.ts'
import { useNewFolderNames } from './new-folder-names.ts'
import { type TidyTarget, useTidyCounts } from './tidy-counts.ts'
import { useMoveProgress, usePlanProgress } from './tidy-progress.ts'
import { useTidyRecap } from './tidy-recap.ts'
import { type AppliedPlan, composeResult, type TidySummary } from './tidy-result.ts'
import { useTidyReview } from './tidy-review.ts'
import { announceResult, type TidyUndoOutcome, undoAppliedPlans } from './tidy-undo.ts'

type Phase = 'closed' | 'scope' | 'planning' | 'review' | 'applying' | 'done'

type RunState = {
  phase: Phase
  /** True when no account could be sorted. */
  hasPlanFailed: boolean
  /**
   * One plan for each account that answered. The array is replaced as a whole, since the state is
   * only shallowly reactive.
   */
  plans: readonly TidyPlan[]
  summary: TidySummary | null
  undoOutcome: TidyUndoOutcome | null
}

const createFirstState = (): RunState => ({
  phase: 'closed',
  hasPlanFailed: false,
  plans: [],
  summary: null,
  undoOutcome: null,
})

export type TidyRun = ReturnType<typeof useTidyRun>

export const useTidyRun = (
  targets: () => readonly TidyTarget[],
  canCreateFolders: (accountId: string) => boolean,
) => {
  // `close` copies fresh values into this same object, so whoever holds `state` keeps seeing the
  // current run.
  const state = shallowReactive(createFirstState())
  const tidy = useTidyRecap()
  const counts = useTidyCounts(targets)
  const folderNames = useNewFolderNames()
  // Passed as a function, so that the review follows `state.plans` when a new array is put there.
  const review = useTidyReview(() => state.plans)
  const planProgress = usePlanProgress()
  const moveProgress = useMoveProgress()
  listenToMain(main =>
    main.mail?.onTidyProgress(event => {
      planProgress.onProgress(event)
      moveProgress.onProgress(event)
    }),
  )

  /** The ids of the running requests for plans. */
  let requestIds: readonly string[] = []
  // Counts the steps. An answer compares it with the number from its own start to find out whether
  // it is still wanted.
  let generation = 0
  /** Starts a step. The returned function is false once another step has started or the popover was closed. */
  const startStep = (phase: Phase): (() => boolean) => {
    const started = ++generation
    state.phase = phase
    return () => generation === started
  }

  // Starting the step "scope" makes the waiting `startPlan` stale, so its late answers change
  // nothing, whether or not the main process could still stop the work.
  const cancelPlanning = (): void => {
    for (const requestId of requestIds) void callMain(main => main.mail?.tidyCancel(requestId))
    requestIds = []
    planProgress.stop()
    startStep('scope')
  }

  const startPlan = async (): Promise<void> => {
    // Each account gets a request id of its own, by which `cancelPlanning` can stop it.
    const requests = counts.countedTargets().map(target => ({ ...target, requestId: crypto.randomUUID() }))
    if (requests.length === 0) return
    const { scope } = counts.state
    // Must come before `names` is read, so that the requests carry what this call adds.
    folderNames.addFolderName()
    const { names } = folderNames.state
    state.hasPlanFailed = false
    requestIds = requests.map(({ requestId }) => requestId)
    planProgress.start(requestIds, counts.countFor(scope)?.count ?? 0)
    const isCurrent = startStep('planning')

    const answers = await Promise.all(
      requests.map(request => {
        // An account that cannot create folders is still sorted, but is offered no new ones.
        const newFolderNames = canCreateFolders(request.accountId) ? names : []
        return callMain(main => main.mail?.tidyPlan({ ...request, scope, newFolderNames }))
      }),
    )
    // Must stand before any change of shared state: after a cancel and a new start, `requestIds`
    // and the progress belong to the newer run.
    if (!isCurrent()) return
    requestIds = []
    planProgress.stop()
    // One cancelled request discards the answers of the other accounts too, and the user returns
    // to the choice of scope.
    if (answers.some(answer => !answer.success && answer.error.code === 'cancelled')) {
      startStep('scope')
      return
    }
    review.reset()
    // Accounts that failed are left out. With three accounts and one failure, two plans go to the
    // review; only when none is left has planning failed.
    state.plans = answers.flatMap(answer => (answer.success ? [answer.data] : []))
    state.hasPlanFailed = state.plans.length === 0
    startStep(state.hasPlanFailed ? 'scope' : 'review')
  }

  const apply = async (): Promise<void> => {
    if (review.tickedTotal.value === 0) return
    // Copied first, because closing the popover clears the review while the mail is still being moved.
    const work = review.reviews.value
      .filter(({ plan }) => !plan.blocked)
      .map(planReview => ({ plan: planReview.plan, selections: review.listSelections(planReview) }))
      .filter(({ selections }) => selections.length > 0)
    const movingKeys = review.reviews.value.flatMap(({ groups }) =>
      groups.filter(group => review.countTicked(group) > 0).map(({ key }) => key),
    )
    // One id covers the requests of all plans, so their progress adds up to a single run.
    const requestId = crypto.randomUUID()
    moveProgress.start(requestId, movingKeys)
    const isCurrent = startStep('applying')
    // Taken before the first await, so that it stands for the user who started the move.
    const isSameUser = tidy.fence()
    const tellFailure = tidy.prepareFailure()

    const applied: AppliedPlan[] = []
    // The plans are applied one after another. `isCurrent` is deliberately not asked here: a
    // closed popover does not stop the move.
    for (const { plan, selections } of work) {
      const { planId } = plan
      const answer = await callMain(main => main.mail?.tidyApply({ planId, selections, requestId }))
      // After a change of user the remaining plans are not sent, and nothing is reported to the
      // new user.
      if (!isSameUser()) return
      if (answer.success) applied.push({ plan, result: answer.data })
    }
    // Counts whole plans without an answer of success: three sent and two applied gives 1. Single
    // messages that failed are listed in the results instead.
    const hardFailures = work.length - applied.length

    // The failure is told even when the popover is closed. If it is still open, the user returns
    // to the review with the plans in place and can try again.
    if (applied.length === 0) {
      tellFailure('mail.tidy.applyFailed')
      if (!isCurrent()) return
      moveProgress.clear()
      startStep('review')
    } else if (isCurrent()) {
      // Both remaining branches publish the recap: here directly, and for a closed popover inside
      // `announceResult`.
      state.summary = composeResult(applied, hardFailures)
      tidy.publishRecap(applied, state.summary)
      startStep('done')
    } else announceResult(applied, hardFailures)
  }

  /** Closes the popover. The counts, the chosen scope and the names of new folders are kept for the next time. */
  const close = (): void => {
    // Asked before `startStep` overwrites the phase. Mail that is being moved gets no such cancel.
    if (state.phase === 'planning') cancelPlanning()
    startStep('closed')
    Object.assign(state, createFirstState())
    moveProgress.clear()
  }
  // Leaving the scope counts as closing, so a running move then ends in a toast.
  tryOnScopeDispose(close)

  return {
    state,
    counts,
    folderNames,
    // One capable account is enough here; `startPlan` decides again for each account.
    canCreateFolders: (): boolean => targets().some(({ accountId }) => canCreateFolders(accountId)),
    review,
    planProgress,
    moveProgress,

    open(): void {
      startStep('scope')
      // Not awaited, so the popover opens at once and the counts follow.
      void counts.loadCounts()
    },
    startPlan,
    cancelPlanning,
    apply,
    close,

    undo(planIds: readonly string[]): Promise<boolean> {
      const started = generation
      return undoAppliedPlans(planIds, outcome => {
        // False makes `undoPlans` show a toast. It also holds when the popover was closed and
        // opened again, as both steps raise the number.
        if (generation !== started) return false
        state.undoOutcome = outcome
        return true
      })
    },
  }
}
