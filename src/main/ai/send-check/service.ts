/*
 * Puts reviews, rules and simulations behind one object that holds the backend access and one
 * register of running requests. A review checks its model and id, binds the current session and
 * then runs under the id, so that a cancel reaches its request as well as its wait. Previews and
 * simulations use the same register: ids must differ across all three kinds, and together they
 * share one limit. Loading and saving rules take no id and cannot be cancelled here.
 */
import type { BackendAccess } from '#main/session/backend-request.ts'
import { SEND_CHECK_MODELS } from '#shared/send-check/constants.ts'
import type { SendCheckInput } from '#shared/send-check/draft.ts'
import { SendCheckError } from '#shared/send-check/errors.ts'
import type { SendCheckResult } from '#shared/send-check/result.ts'
import type {
  SendCheckRuleCatalog,
  SendCheckRulePreviewRequest,
  SendCheckRulePreviewResult,
  SendCheckRuleSettings,
} from '#shared/send-check/rules.ts'
import type { SendCheckSimulationAnswer, SendCheckSimulationRequest } from '#shared/send-check/simulation.ts'
import { bindSession } from './bound-session.ts'
import { type Delay, delay, reviewMessage } from './review.ts'
import { loadRules, previewRule, storeRules } from './rules.ts'
import { RunningRequests } from './running-requests.ts'
import { simulate } from './simulation.ts'

/** Checks a message before it is sent, and manages the user's rules for that. */
export class SendCheckService {
  readonly #backend: BackendAccess
  readonly #wait: Delay
  readonly #requests = new RunningRequests()

  /**
   * Everything except `wait` is kept as the backend access. A caller can replace `wait` to control
   * the pause before a repeat.
   */
  constructor({ wait = delay, ...backend }: BackendAccess & Readonly<{ wait?: Delay }>) {
    this.#backend = backend
    this.#wait = wait
  }

  async review(requestId: string, input: SendCheckInput, model: string): Promise<SendCheckResult> {
    if (!SEND_CHECK_MODELS.includes(model) || !this.#requests.accepts(requestId))
      throw new Error('invalid_send_check_request')
    // Bound once, before the first attempt, so that a repeat belongs to the user who started the
    // review. After a change of user the review ends as cancelled.
    const session = bindSession(this.#backend)
    if (!session) throw new SendCheckError('authentication')
    return this.#requests.run(requestId, signal =>
      reviewMessage(session, { ...input, model }, { signal, wait: this.#wait }),
    )
  }

  /** Cancels a review, a preview or a simulation. */
  cancel(requestId: string): void {
    this.#requests.cancel(requestId)
  }

  getRules(): Promise<SendCheckRuleCatalog> {
    return loadRules(this.#backend)
  }
  saveRules(settings: SendCheckRuleSettings): Promise<SendCheckRuleCatalog> {
    return storeRules(this.#backend, settings)
  }
  previewRule(requestId: string, request: SendCheckRulePreviewRequest): Promise<SendCheckRulePreviewResult> {
    return previewRule(this.#backend, this.#requests, requestId, request)
  }
  simulation(requestId: string, request: SendCheckSimulationRequest): Promise<SendCheckSimulationAnswer> {
    return simulate(this.#backend, this.#requests, requestId, request)
  }
}
