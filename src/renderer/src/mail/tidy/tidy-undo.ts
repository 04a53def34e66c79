// Undoes a tidy-up, for the popover, the toast with its result and the banner above the list.

import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { ToastSpec } from '#renderer/core/toasts.ts'
import type { TidyUndoResult } from '#shared/mail/tidy.ts'
import type { TidyRecap } from '../list/list-types.ts'
import { useTidyRecap } from './tidy-recap.ts'
import { type AppliedPlan, composeResult } from './tidy-result.ts'

type PlanIds = readonly string[]

type UndoRun = Readonly<{ results: readonly TidyUndoResult[]; hardFailedIds: PlanIds }>

/** `retryIds` are the plans of which some mail was not moved back. */
export type TidyUndoOutcome = Readonly<{ restored: number; failed: number; retryIds: PlanIds }>

type UndoOptions = Readonly<{
  /** Shows the outcome in the popover. When it returns false, a toast is shown. */
  showInPlace?: (outcome: TidyUndoOutcome) => boolean
  /** How long the toast stays when only a part was moved back. */
  partialDurationMs?: number
}>

const TOAST_MS = 12_000

/** Undoes the last tidy-up from the banner. False without a plan, or when the main process has refused all. */
export const undoTidyRecap = async (planIds?: PlanIds): Promise<boolean> => {
  const ids = planIds ?? useTidyRecap().recap?.planIds ?? []
  return ids.length > 0 && undoPlans(ids, {})
}

/** Undoes a tidy-up from the popover. `showInPlace` returns false once the popover was closed. */
export const undoAppliedPlans = (
  planIds: PlanIds,
  showInPlace?: UndoOptions['showInPlace'],
): Promise<boolean> =>
  undoPlans(planIds, { ...(showInPlace && { showInPlace }), partialDurationMs: TOAST_MS })

/** Shows the result in a toast, when the popover was closed while the mail was being moved. */
export const announceResult = (applied: readonly AppliedPlan[], hardFailures: number): void => {
  const tidy = useTidyRecap()
  const summary = composeResult(applied, hardFailures)
  const { planIds, partial, text, subtext } = summary
  tidy.publishRecap(applied, summary)
  tidy.showToast({
    tone: partial ? 'warn' : 'success',
    logKey: partial ? 'mail.tidy.resultPartial' : 'mail.tidy.result',
    text,
    ...(subtext && { subtext }),
    duration: TOAST_MS,
    ...(planIds.length > 0 && {
      action: { label: i18n.global.t('mail.tidy.undo'), onClick: () => undoAppliedPlans(planIds) },
    }),
  })
}

const undoPlans = async (planIds: PlanIds, options: UndoOptions): Promise<boolean> => {
  const tidy = useTidyRecap()
  const recapBefore = tidy.recap
  const isSameUser = tidy.fence()
  tidy.undosRunning++
  const run = await runTidyUndo(planIds)
  if (!isSameUser()) return false
  tidy.undosRunning--

  const outcome = summariseTidyUndo(run)
  const hasResults = run.results.length > 0
  if (hasResults) applyTidyUndoToRecap(recapBefore, outcome)
  if (!options.showInPlace?.(outcome)) {
    const retry = () => undoPlans(outcome.retryIds, options)
    tidy.showToast(hasResults ? describeUndo(outcome, retry, options) : describeFailedUndo(retry))
  }
  return hasResults
}

const runTidyUndo = async (planIds: PlanIds): Promise<UndoRun> => {
  const results: TidyUndoResult[] = []
  const hardFailedIds: string[] = []
  for (const planId of planIds) {
    const answer = await callMain(main => main.mail?.tidyUndo(planId))
    if (answer.success) results.push(answer.data)
    else hardFailedIds.push(planId)
  }
  return { results, hardFailedIds }
}

const summariseTidyUndo = ({ results, hardFailedIds }: UndoRun): TidyUndoOutcome => ({
  restored: results.reduce((total, { restored, pending }) => total + restored + pending, 0),
  failed: results.reduce((total, { failed }) => total + failed, hardFailedIds.length),
  retryIds: [...results.filter(({ failed }) => failed > 0).map(({ planId }) => planId), ...hardFailedIds],
})

/** Updates the banner, unless it belongs to a later tidy-up by now. */
const applyTidyUndoToRecap = (before: TidyRecap | null, { restored, retryIds }: TidyUndoOutcome): void => {
  const tidy = useTidyRecap()
  if (!before || tidy.recap !== before) return
  // It is not known from which folders the mail was moved back.
  const rest = restored > 0 ? { destinations: [], count: Math.max(0, before.count - restored) } : {}
  if (retryIds.length === 0) tidy.clearTidyRecap()
  else tidy.setTidyRecap({ ...before, ...rest, planIds: retryIds })
}

const describeFailedUndo = (retry: () => unknown): ToastSpec => ({
  tone: 'error',
  logKey: 'mail.tidy.undoFailed',
  text: i18n.global.t('mail.tidy.undoFailed'),
  duration: TOAST_MS,
  action: { label: i18n.global.t('mail.tidy.retry'), onClick: retry },
})

export const outcomeText = (outcome: TidyUndoOutcome): string => {
  const { restored, failed } = outcome
  const { t } = i18n.global
  return t(keyOfOutcome(outcome), { n: restored, failed }, restored)
}

const keyOfOutcome = ({ failed }: TidyUndoOutcome): string =>
  failed > 0 ? 'mail.tidy.undoPartial' : 'mail.tidy.undone'

const describeUndo = (
  outcome: TidyUndoOutcome,
  retry: () => unknown,
  { partialDurationMs }: UndoOptions,
): ToastSpec => {
  const key = keyOfOutcome(outcome)
  const text = outcomeText(outcome)
  if (outcome.failed === 0) return { tone: 'success', logKey: key, text }
  return {
    tone: 'warn',
    logKey: key,
    text,
    ...(partialDurationMs && { duration: partialDurationMs }),
    action: { label: i18n.global.t('mail.tidy.retry'), onClick: retry },
  }
}
