// Divides the mail for a sweep into requests, and reads their answers. A sweep is a search in which the assistant finds
// matches in the newest mail that share no word with the query.

import { isRecord, recordOf } from '#shared/outside-values.ts'
import { compareTexts } from '#shared/text/compare.ts'
import type { CorpusRow } from '#shared/types/mail-search.ts'
import type { SweepHit } from '#shared/types/semantic-search.ts'
import { parseRelevanceAnswer } from './judge-answer.ts'
import {
  compactEmails,
  compactQuery,
  type JudgeRequest,
  relevanceQuestions,
  ZARA_MODEL,
} from './judge-request.ts'

const ZARA_SWEEP_SHARD_SIZE = 40
const ZARA_SWEEP_MAX_SHARDS = 25
/**
 * 40 messages in each of 25 requests make 1000, the most that one sweep covers with the default
 * sizes.
 */
export const ZARA_SWEEP_MAX_CORPUS = ZARA_SWEEP_SHARD_SIZE * ZARA_SWEEP_MAX_SHARDS

/**
 * Shorter than for a search, because a sweep sends many more messages.
 */
const ZARA_SWEEP_SUBJECT_CHARS = 120
const ZARA_SWEEP_FROM_CHARS = 80
const ZARA_SWEEP_PREVIEW_CHARS = 160

/**
 * Equal to the fallback score of `related`, so a related message without probabilities is just
 * kept.
 */
const ZARA_SWEEP_MIN_KEEP_PROBABILITY = 0.6
const ZARA_SWEEP_MAX_HITS = 50

/** A part of the mail that is sent in one request. `index` counts from 0. */
export type SweepShard = Readonly<{ index: number; rows: readonly CorpusRow[] }>

/**
 * Keeps the order of the rows and leaves out those beyond the last permitted part. With the
 * default size, 95 rows give parts of 40, 40 and 15, and no rows give no parts.
 */
export const shardCorpus = (
  rows: readonly CorpusRow[],
  shardSize = ZARA_SWEEP_SHARD_SIZE,
  maximumShards = ZARA_SWEEP_MAX_SHARDS,
): readonly SweepShard[] => {
  // At least 1, because a size of 0 would divide by zero below.
  const size = Math.max(1, Math.floor(shardSize))
  const count = Math.min(Math.ceil(rows.length / size), maximumShards)
  return Array.from({ length: count }, (_, index) => ({
    index,
    rows: rows.slice(index * size, (index + 1) * size),
  }))
}

/**
 * The positions count from 0 again in each part, so an answer makes sense only together with its
 * own part.
 */
export const buildSweepRequest = (query: string, { rows }: SweepShard): JudgeRequest => ({
  model: ZARA_MODEL,
  state: {
    query: compactQuery(query),
    emails: compactEmails(rows, {
      subject: ZARA_SWEEP_SUBJECT_CHARS,
      from: ZARA_SWEEP_FROM_CHARS,
      preview: ZARA_SWEEP_PREVIEW_CHARS,
    }),
  },
  questions: relevanceQuestions(rows),
})

/**
 * Needs the same part from which the request was built. An unreadable answer gives no hits, so one
 * bad part does not spoil the others.
 */
export const parseSweepShard = ({ rows }: SweepShard, payload: unknown): readonly SweepHit[] => {
  const { answers } = recordOf(payload)
  if (!isRecord(answers)) return []
  return rows.flatMap((row, place) => {
    const verdict = parseRelevanceAnswer(answers[`rel_${place}`])
    if (!verdict || verdict.relevance === 'unrelated') return []
    return verdict.keepProbability < ZARA_SWEEP_MIN_KEEP_PROBABILITY ? [] : [{ ...row, ...verdict }]
  })
}

/** Merges the results, the likeliest first. */
export const mergeSweepHits = (
  hits: readonly SweepHit[],
  excludeIds: ReadonlySet<string> = new Set(),
  maximumHits = ZARA_SWEEP_MAX_HITS,
): readonly SweepHit[] => {
  // Holds one hit for each id. Of two hits for the same message the likelier stays, and with equal
  // probabilities the earlier one.
  const best = new Map<string, SweepHit>()
  for (const hit of hits) {
    const other = best.get(hit.id)
    const isBetter = !other || hit.keepProbability > other.keepProbability
    if (isBetter && !excludeIds.has(hit.id)) best.set(hit.id, hit)
  }
  // Equal probabilities are ordered by date. A negative maximum counts as 0, because `slice` would
  // otherwise count from the end and return hits.
  return [...best.values()]
    .sort(
      (first, second) =>
        second.keepProbability - first.keepProbability || compareTexts(first.date, second.date),
    )
    .slice(0, Math.max(0, maximumHits))
}
