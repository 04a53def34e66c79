import type {
  TidyApplyRequest,
  TidyApplyResult,
  TidyCounts,
  TidyPlan,
  TidyPlanRequest,
  TidyProgressEvent,
  TidyUndoResult,
} from '#shared/mail/tidy.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import { event, operation } from './table.ts'

/** The part of the `mail` namespace that tidies a folder. All of it fails while tidying is switched off. */
export const tidyTable = {
  /** Counts in the cache. */
  tidyCounts: operation<[folder: AccountFolder], TidyCounts>(),
  /** Makes a plan without moving mail. Fails with the code "cancelled" after `tidyCancel`. */
  tidyPlan: operation<[request: TidyPlanRequest], TidyPlan>(),
  /** Takes only a plan of this session. Mail that could not be moved does not fail the call. */
  tidyApply: operation<[request: TidyApplyRequest], TidyApplyResult>(),
  /** Moves everything back that the plan has moved. */
  tidyUndo: operation<[planId: string], TidyUndoResult>(),
  /** Stops the making of a plan. Any id is safe. */
  tidyCancel: operation<[requestId: string], true>(),
  /** Progress of every plan that is being made or applied. */
  onTidyProgress: event<TidyProgressEvent>(),
} as const
