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
  /** From the cache. */
  tidyCounts: operation<[folder: AccountFolder], TidyCounts>(),
  /** Moves nothing. Fails with the code "cancelled" after `tidyCancel`. */
  tidyPlan: operation<[request: TidyPlanRequest], TidyPlan>(),
  /** The plan must be of this session. Mail that could not be moved is no failure of the call. */
  tidyApply: operation<[request: TidyApplyRequest], TidyApplyResult>(),
  /** Brings back everything that the plan has moved. */
  tidyUndo: operation<[planId: string], TidyUndoResult>(),
  /** Ends a plan that is being made. Safe with any id. */
  tidyCancel: operation<[requestId: string], true>(),
  /** Of every plan that is being made or applied. */
  onTidyProgress: event<TidyProgressEvent>(),
} as const
