import type { JudgeOutcome } from './judge-answer.ts'

/** The score of a message without a verdict, between related and unrelated mail. */
const ZARA_NEUTRAL_SCORE = 0.5
const ATTACHMENT_BONUS = 0.05

/** Limits how much is removed, because a wrong judgement must not empty the page. */
const ZARA_MAX_DROP_RATIO = 0.3
const ZARA_DROP_MIN_CONFIDENCE = 0.8
const ZARA_DROP_MAX_KEEP_PROBABILITY = 0.15

type FoundEmail = Readonly<{ id: string; hasAttachments?: boolean }>

export type RerankResult<Email> = Readonly<{
  emails: readonly Email[]
  /** False when there was no verdict. */
  applied: boolean
  dropped: number
  /** The removed messages, the most certain first. */
  prunedIds: readonly string[]
}>

/** Puts the likeliest results first, and removes a few that are certainly not meant. */
export const applyZaraRerank = <Email extends FoundEmail>(
  page: readonly Email[],
  outcome: JudgeOutcome | null,
): RerankResult<Email> => {
  const verdicts = new Map(outcome?.verdicts.map(verdict => [verdict.emailId, verdict]))
  const unchanged = { emails: [...page], applied: false, dropped: 0, prunedIds: [] }
  if (verdicts.size === 0) return unchanged

  const prunedIds = page
    .flatMap(({ id }) => verdicts.get(id) ?? [])
    .filter(
      ({ relevance, confidence, keepProbability }) =>
        relevance === 'unrelated' &&
        confidence >= ZARA_DROP_MIN_CONFIDENCE &&
        keepProbability <= ZARA_DROP_MAX_KEEP_PROBABILITY,
    )
    .sort((first, second) => second.confidence - first.confidence)
    .slice(0, Math.floor(page.length * ZARA_MAX_DROP_RATIO))
    .map(({ emailId }) => emailId)
  const pruned = new Set(prunedIds)

  const scoreOf = ({ id, hasAttachments }: Email): number =>
    (verdicts.get(id)?.keepProbability ?? ZARA_NEUTRAL_SCORE) +
    (outcome?.intent === 'document' && hasAttachments ? ATTACHMENT_BONUS : 0)
  const emails = page
    .filter(({ id }) => !pruned.has(id))
    .map(email => ({ email, score: scoreOf(email) }))
    .sort((first, second) => second.score - first.score)
    .map(({ email }) => email)
  return emails.length > 0 ? { emails, applied: true, dropped: prunedIds.length, prunedIds } : unchanged
}
