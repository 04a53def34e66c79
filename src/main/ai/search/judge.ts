// Asks the judging service which of the found messages somebody means. Never fails: without its answer, a search shows
// the results of the words in their usual order.

import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { AnswerCache } from './answer-cache.ts'
import {
  type JudgeOutcome,
  parseJudgeAnswers,
  parseRuleMatchAnswers,
  type RuleMatchOutcome,
} from './judge-answer.ts'
import {
  buildJudgeRequest,
  buildRuleMatchRequest,
  type FetchAnswers,
  type JudgedEmail,
  postJudgeRequest,
} from './judge-request.ts'

/**
 * Messages beyond this number are not sent and get no verdict.
 */
export const ZARA_MAX_CANDIDATES = 40
const ZARA_TIMEOUT_MS = 6000
const ZARA_CACHE_TTL_MS = 5 * 60_000
const ZARA_CACHE_MAX_QUERIES = 50

/**
 * The id is used only to assign the answers and is not part of the request.
 */
export type JudgeCandidate = JudgedEmail & Readonly<{ id: string }>

type Failure = 'empty_query' | 'no_candidates' | 'no_answers' | 'unavailable'
/**
 * A null `outcome` goes together with a failure, so checking either field tells the compiler the
 * type of the other.
 */
type Judged<Outcome, Success> =
  Readonly<{ outcome: Outcome; reason: Success }> | Readonly<{ outcome: null; reason: Failure }>
export type JudgeResult = Judged<JudgeOutcome, 'ok' | 'cache'>
export type RuleMatchResult = Judged<RuleMatchOutcome, 'ok'>

type JudgeOptions = BackendAccess & Readonly<{ fetchAnswers?: FetchAnswers; now?: () => number }>

const log = getLogger('main')

/**
 * Both methods turn a failed request into a result with a reason, so callers need no `catch` for
 * it. Only answers to searches are cached.
 */
export class ZaraSearchJudge {
  readonly #fetchAnswers: FetchAnswers
  readonly #cache: AnswerCache<JudgeOutcome>
  /** Increases when the user's answers are cleared. Answers to earlier requests are not stored then. */
  #generation = 0

  /**
   * What remains in `access` serves only the usual request. A given `fetchAnswers` replaces that
   * request, and with it the time limit.
   */
  constructor({ now = Date.now, fetchAnswers, ...access }: JudgeOptions) {
    this.#fetchAnswers = fetchAnswers ?? (request => postJudgeRequest(access, request, ZARA_TIMEOUT_MS))
    this.#cache = new AnswerCache({
      maximumEntries: ZARA_CACHE_MAX_QUERIES,
      lifetimeMs: ZARA_CACHE_TTL_MS,
      now,
    })
  }

  async judge(query: string, candidates: readonly JudgeCandidate[]): Promise<JudgeResult> {
    const words = query.trim()
    const pool = candidates.slice(0, ZARA_MAX_CANDIDATES)
    if (!words) return { outcome: null, reason: 'empty_query' }
    if (pool.length === 0) return { outcome: null, reason: 'no_candidates' }
    // Only the key is in lower case; the service gets the words as they were typed. The candidates
    // are not part of the key, so a repeated search gets the verdicts on the messages of the first
    // one, which are told apart by id.
    const question = words.toLowerCase()
    const known = this.#cache.get(question)
    if (known) return { outcome: known, reason: 'cache' }

    // Must be read before the `await`. Read afterwards, it would always equal the current value,
    // and an answer for a user who has signed out would be stored.
    const generation = this.#generation
    try {
      const payload = await this.#fetchAnswers(buildJudgeRequest(words, pool))
      const outcome = parseJudgeAnswers(payload, idsOf(pool))
      // Returns before the cache is filled, so the next search asks again.
      if (!outcome) return { outcome: null, reason: 'no_answers' }
      // The caller still gets an outcome that came too late; it is just not kept.
      if (generation === this.#generation) this.#cache.set(question, outcome)
      return { outcome, reason: 'ok' }
    } catch (error) {
      // Holds only lengths, so the words of the search are not written out here.
      const size = { queryChars: words.length, pool: pool.length }
      log.info('[ZaraSearch] judge unavailable', { ...size, reason: error })
      return { outcome: null, reason: 'unavailable' }
    }
  }

  /** Finds the messages that match the condition of a rule. */
  async judgeRuleMatch(
    condition: string,
    candidates: readonly JudgeCandidate[],
    { context }: Readonly<{ context?: string }> = {},
  ): Promise<RuleMatchResult> {
    const words = condition.trim()
    const pool = candidates.slice(0, ZARA_MAX_CANDIDATES)
    if (!words) return { outcome: null, reason: 'empty_query' }
    if (pool.length === 0) return { outcome: null, reason: 'no_candidates' }
    try {
      const payload = await this.#fetchAnswers(buildRuleMatchRequest(words, pool, context))
      const outcome = parseRuleMatchAnswers(payload, idsOf(pool))
      // An outcome with no matches is still `ok`: the service answered, and nothing fits the
      // condition.
      return outcome ? { outcome, reason: 'ok' } : { outcome: null, reason: 'no_answers' }
    } catch (error) {
      log.info('[ZaraSearch] rule match unavailable', { reason: error })
      return { outcome: null, reason: 'unavailable' }
    }
  }

  /** Called at every sign-out, because the answers refer to the user's mail. */
  clearCache(): void {
    // Clearing alone would not be enough, because a request that is still under way could fill the
    // cache again.
    this.#generation += 1
    this.#cache.clear()
  }
}

/**
 * Keeps the order of the pool, on which the assignment of the answers depends. It must get the
 * same pool as the request.
 */
const idsOf = (candidates: readonly JudgeCandidate[]): readonly string[] => candidates.map(({ id }) => id)
