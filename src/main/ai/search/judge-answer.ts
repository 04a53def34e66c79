// Reads the answers of the judging service. Parts that cannot be read count as missing.

import { isRecord, recordOf, textOf } from '#shared/outside-values.ts'
import { finiteNumber, textOrNull, wireNumber, wordOf } from '#shared/read-fields.ts'
import {
  SEARCH_INTENTS,
  SEARCH_RELEVANCES,
  type SearchIntent,
  type SearchRelevance,
  type SemanticVerdict,
} from '#shared/types/semantic-search.ts'

/**
 * At least one part is readable: an outcome has an intent, a verdict or both. `intentConfidence`
 * is null exactly when `intent` is null.
 */
export type JudgeOutcome = Readonly<{
  model: string | null
  intent: SearchIntent | null
  intentConfidence: number | null
  /** The verdicts in the order of the candidates. Some candidates may have none. */
  verdicts: readonly SemanticVerdict[]
}>

/**
 * `matches` may be empty. That means that messages were judged and each was called unrelated,
 * while an answer without any readable verdict gives null instead of this type.
 */
export type RuleMatchOutcome = Readonly<{
  model: string | null
  matches: readonly Readonly<{ emailId: string; score: number }>[]
}>

type Verdict = Omit<SemanticVerdict, 'emailId'>
type RuleMatchVerdict = Readonly<{ choice: SearchRelevance; matchProbability: number; confidence: number }>
type Scores = Readonly<Record<SearchRelevance, number>>

/** The scores for answers without probabilities. */
const CHOICE_FALLBACK_SCORE: Scores = { exact: 0.95, related: 0.6, unrelated: 0.05 }
/**
 * `unrelated` is here because the record needs each key. Its score never reaches a caller, because
 * such verdicts are filtered out of the matches.
 */
const RULE_MATCH_FALLBACK_SCORE: Scores = { exact: 1, related: 0.6, unrelated: 0 }

/**
 * The ids must be in the order in which the messages were sent, because an answer names only a
 * position. With the ids a and b and only `rel_1` readable, the one verdict belongs to b.
 */
export const parseJudgeAnswers = (payload: unknown, candidateIds: readonly string[]): JudgeOutcome | null => {
  const { answers, model } = recordOf(payload)
  if (!isRecord(answers)) return null
  const intent = wordOf(SEARCH_INTENTS, choiceOf(answers.intent)) ?? null
  const verdicts = candidateIds.flatMap((emailId, place) => {
    const verdict = parseRelevanceAnswer(answers[`rel_${place}`])
    return verdict ? [{ emailId, ...verdict }] : []
  })
  // An intent without verdicts is still worth returning. Only when both are missing does the
  // answer count as unusable.
  if (verdicts.length === 0 && intent === null) return null
  const intentConfidence = intent && confidenceOf(answers.intent)
  return { model: textOrNull(model), intent, intentConfidence, verdicts }
}

export const parseRelevanceAnswer = (answer: unknown): Verdict | null => {
  const relevance = wordOf(SEARCH_RELEVANCES, choiceOf(answer))
  if (!relevance) return null
  // A given probability of 0 is kept, since `??` falls back only when there is none.
  const keepProbability = matchProbabilityOf(answer) ?? CHOICE_FALLBACK_SCORE[relevance]
  return { relevance, keepProbability, confidence: confidenceOf(answer) }
}

export const parseRuleMatchAnswers = (
  payload: unknown,
  candidateIds: readonly string[],
): RuleMatchOutcome | null => {
  const { answers, model } = recordOf(payload)
  const verdicts = candidateIds.flatMap((emailId, place) => {
    const verdict = parseRuleMatchAnswer(recordOf(answers)[`match_${place}`])
    return verdict ? [{ emailId, ...verdict }] : []
  })
  // This counts the verdicts before the unrelated ones are removed, so "nothing matches" stays
  // distinct from "no answer".
  if (verdicts.length === 0) return null
  const matches = verdicts
    .filter(({ choice }) => choice !== 'unrelated')
    .map(({ emailId, matchProbability }) => ({ emailId, score: matchProbability }))
  return { model: textOrNull(model), matches }
}

const parseRuleMatchAnswer = (answer: unknown): RuleMatchVerdict | null => {
  const choice = wordOf(SEARCH_RELEVANCES, choiceOf(answer))
  if (!choice) return null
  // The choice outweighs the numbers here: an unrelated message with an `exact` probability of 0.9
  // still gets 0.
  const probability = choice === 'unrelated' ? undefined : matchProbabilityOf(answer)
  const matchProbability = probability ?? RULE_MATCH_FALLBACK_SCORE[choice]
  return { choice, matchProbability, confidence: confidenceOf(answer) }
}

/**
 * Case and outer blanks do not matter, so " EXACT " is read as `exact`.
 */
const choiceOf = (answer: unknown): string => textOf(recordOf(answer).choice).trim().toLowerCase()

const confidenceOf = (answer: unknown): number => clampToUnit(wireNumber(recordOf(answer).confidence))

/**
 * A match is either exact or related, so the two are added: 0.7 and 0.6 give 1.3, which is limited
 * to 1. One readable number is enough. Undefined, unlike 0, tells the caller to use its fallback
 * score.
 */
const matchProbabilityOf = (answer: unknown): number | undefined => {
  const { exact, related } = recordOf(recordOf(answer).probabilities)
  const isGiven = finiteNumber(exact) !== undefined || finiteNumber(related) !== undefined
  return isGiven ? clampToUnit(wireNumber(exact) + wireNumber(related)) : undefined
}

const clampToUnit = (value: number): number => Math.min(Math.max(value, 0), 1)
