/*
 * Estimates which recent messages match a condition by recalling candidates and letting a judge
 * score them in batches. The scores of all batches are gathered by message id, then filtered,
 * sorted and joined with the candidates again to form the samples. Both collaborators are passed
 * in, and a rejection from either ends the estimate.
 */
import type { EmailRow } from '#shared/types/email.ts'
import type { RuleMatchSample, RulePreviewResult } from '#shared/types/email-rules.ts'
import { type RuleMatchResult, ZARA_MAX_CANDIDATES } from '../../ai/search/judge.ts'

type Candidate = Pick<EmailRow, 'id' | 'subject' | 'from' | 'snippet' | 'date'>

type Collaborators = Readonly<{
  /** Returns the newest first. */
  recall: (limit: number, sinceMs: number) => Promise<readonly Candidate[]>
  judge: (condition: string, emails: readonly Candidate[], context: string) => Promise<RuleMatchResult>
}>

type Options = Readonly<{ days: number; limit: number; maxCandidates: number }>

/** The judge ignores messages above this number. */
const JUDGE_BATCH = ZARA_MAX_CANDIDATES
const RULE_MATCH_MIN_SCORE = 0.6
const DAY_MS = 86_400_000

/** Finds recent mail that matches a condition, one batch after the other. A batch without an answer is left out. */
export const collectRuleMatchSamples = async (
  condition: string,
  context: string,
  { recall, judge }: Collaborators,
  { days, limit, maxCandidates }: Options,
): Promise<Pick<RulePreviewResult, 'applied' | 'samples' | 'reason'>> => {
  const words = condition.trim()
  if (!words) return createFailedEstimate('empty_condition')
  const emails = await recall(maxCandidates, Date.now() - days * DAY_MS)
  if (emails.length === 0) return createFailedEstimate('no_candidates')

  const scores = new Map<string, number>()
  // Tells "judged, but nothing matched" from "not judged at all". The first is a valid estimate
  // without samples, the second a failed one with the reason of the last batch.
  let hasAnswer = false
  let reason = 'no_answers'
  for (let start = 0; start < emails.length; start += JUDGE_BATCH) {
    const judged = await judge(words, emails.slice(start, start + JUDGE_BATCH), context)
    if (!judged.outcome) {
      reason = judged.reason
      continue
    }
    hasAnswer = true
    // If an id is reported twice, its highest score counts: 0.5 and then 0.7 gives 0.7, which
    // passes the minimum of 0.6.
    for (const { emailId, score } of judged.outcome.matches)
      scores.set(emailId, Math.max(score, scores.get(emailId) ?? 0))
  }
  if (!hasAnswer) return createFailedEstimate(reason)

  const emailOf = new Map(emails.map(email => [email.id, email]))
  const samples = [...scores]
    .filter(([, score]) => score >= RULE_MATCH_MIN_SCORE)
    .sort(([, one], [, other]) => other - one)
    .flatMap(([id, score]) => toSample(emailOf.get(id), score))
  // The limit is applied last, after the sorting across batches, so a strong match in a late batch
  // is not lost.
  return { applied: true, samples: samples.slice(0, limit) }
}

const createFailedEstimate = (reason: string) => ({ applied: false, samples: [], reason })

/**
 * The judge may return an id that was not among the candidates. It yields an empty list, which
 * flatMap removes.
 */
const toSample = (email: Candidate | undefined, score: number): readonly RuleMatchSample[] =>
  email
    ? [
        {
          id: email.id,
          subject: email.subject,
          from: email.from ?? '',
          snippet: email.snippet,
          date: email.date || null,
          score,
        },
      ]
    : []
