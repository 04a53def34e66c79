import type { SendCheckInput } from '#shared/send-check/draft.ts'
import type { SendCheckResult } from '#shared/send-check/result.ts'
import type {
  SendCheckRuleCatalog,
  SendCheckRulePreviewRequest,
  SendCheckRulePreviewResult,
  SendCheckRuleSettings,
} from '#shared/send-check/rules.ts'
import type { SendCheckSimulationAnswer, SendCheckSimulationRequest } from '#shared/send-check/simulation.ts'
import { operation } from './table.ts'

/** The review of a message before it is sent. A window makes up an id for each request. */
export const sendCheckTable = {
  /** A failure carries one of the codes in `shared/send-check/errors.ts`. */
  review: operation<[requestId: string, input: SendCheckInput, model: string], SendCheckResult>(),
  /** Cancels a review, a preview or a simulation. */
  cancel: operation<[requestId: string], true>(),
  getRules: operation<[], SendCheckRuleCatalog>(),
  /** Returns the rules as stored, with their new revision. */
  saveRules: operation<[settings: SendCheckRuleSettings], SendCheckRuleCatalog>(),
  /** Tries one rule on one message. */
  previewRule: operation<
    [requestId: string, request: SendCheckRulePreviewRequest],
    SendCheckRulePreviewResult
  >(),
  simulation: operation<
    [requestId: string, request: SendCheckSimulationRequest],
    SendCheckSimulationAnswer
  >(),
} as const
