// Searches the newest stored mail for messages that match in meaning, though they share no word with the search.
// Several requests run at the same time, and the caller gets the results so far after each of them.

import { getLogger } from '#main/foundation/logger.ts'
import type { CorpusScope } from '#main/mail/mailbox/accounts/small-reads.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { recordOf } from '#shared/outside-values.ts'
import { finiteNumber, textOrNull, wireNumber } from '#shared/read-fields.ts'
import { sumOf } from '#shared/sum-of.ts'
import type { LogFacts } from '#shared/types/log.ts'
import type { CorpusRow } from '#shared/types/mail-search.ts'
import type { SweepFindings, SweepHit, SweepReport } from '#shared/types/semantic-search.ts'
import { AnswerCache } from './answer-cache.ts'
import { type FetchAnswers, postJudgeRequest } from './judge-request.ts'
import { buildSweepRequest, mergeSweepHits, parseSweepShard, shardCorpus } from './sweep-hits.ts'

const ZARA_SWEEP_CONCURRENCY = 4
const ZARA_SWEEP_DEADLINE_MS = 20_000
const ZARA_SWEEP_TIMEOUT_MS = 15_000
const ZARA_SWEEP_CACHE_TTL_MS = 5 * 60_000
const ZARA_SWEEP_CACHE_MAX_QUERIES = 20
const HOUR_MS = 3_600_000

/** The part of the mail that is searched. */
export type SweepScope = NonNullable<CorpusScope>

export type Sweep = Readonly<{
  query: string
  /** The newest first. */
  rows: readonly CorpusRow[]
  /** Messages that the user sees already. */
  excludeIds?: ReadonlySet<string>
  /** Distinguishes searches in different parts of the mail. */
  scopeKey?: string
  /** Called with all results so far. Must not throw. */
  onProgress?: (findings: SweepFindings) => void
}>

type SweepOptions = BackendAccess &
  Readonly<{
    shardSize?: number
    concurrency?: number
    /** No request starts after this time. */
    deadlineMs?: number
    fetchAnswers?: FetchAnswers
    now?: () => number
  }>

type ShardAnswer = Readonly<{ hasFailed: boolean; judged: number; model: string | null; inputTokens: number }>

export const NOTHING_SWEPT: SweepReport = {
  applied: false,
  shards: 0,
  shardsFailed: 0,
  judged: 0,
  hits: 0,
  model: null,
  elapsedMs: 0,
  inputTokens: 0,
}
const FAILED_SHARD: ShardAnswer = { hasFailed: true, judged: 0, model: null, inputTokens: 0 }

const log = getLogger('main')

export class ZaraCorpusSweep {
  readonly #options: SweepOptions
  readonly #fetchAnswers: FetchAnswers
  readonly #now: () => number
  readonly #cache: AnswerCache<SweepFindings>
  /** Increases when the user's results are cleared, which ends all running searches. */
  #generation = 0

  constructor(options: SweepOptions) {
    const { now = Date.now, fetchAnswers } = options
    this.#options = options
    this.#now = now
    this.#fetchAnswers =
      fetchAnswers ?? (request => postJudgeRequest(options, request, ZARA_SWEEP_TIMEOUT_MS))
    this.#cache = new AnswerCache({
      maximumEntries: ZARA_SWEEP_CACHE_MAX_QUERIES,
      lifetimeMs: ZARA_SWEEP_CACHE_TTL_MS,
      now,
    })
  }

  async sweep(sweep: Sweep): Promise<SweepFindings> {
    const { query, rows, excludeIds, scopeKey = '' } = sweep
    const words = query.trim()
    if (!words) return { hits: [], meta: { ...NOTHING_SWEPT, reason: 'empty_query' } }
    if (rows.length === 0) return { hits: [], meta: { ...NOTHING_SWEPT, reason: 'empty_corpus' } }
    const question = `${scopeKey}\0${words.toLowerCase()}`
    const known = this.#cache.get(question)
    if (known) {
      const hits = mergeSweepHits(renewHits(known.hits, rows), excludeIds)
      return { hits, meta: { ...known.meta, reason: 'cache' } }
    }

    const generation = this.#generation
    const findings = await this.#ask(sweep, words, () => generation === this.#generation)
    if (findings.hits.length > 0 && generation === this.#generation) this.#cache.set(question, findings)
    return findings
  }

  /** Called at every sign-out, because the results contain the user's mail. */
  clearCache(): void {
    this.#generation += 1
    this.#cache.clear()
  }

  async #ask(
    { rows, excludeIds, onProgress }: Sweep,
    words: string,
    isWanted: () => boolean,
  ): Promise<SweepFindings> {
    const {
      shardSize,
      concurrency = ZARA_SWEEP_CONCURRENCY,
      deadlineMs = ZARA_SWEEP_DEADLINE_MS,
    } = this.#options
    const startedAt = this.#now()
    const shards = shardCorpus(rows, shardSize)
    const waiting = shards.values()
    const answers: ShardAnswer[] = []
    const found: SweepHit[] = []

    const findSoFar = (): SweepFindings => {
      const hits = mergeSweepHits(found, excludeIds)
      const elapsedMs = this.#now() - startedAt
      return { hits, meta: summarize(answers, { shards: shards.length, hits: hits.length, elapsedMs }) }
    }
    const work = async (): Promise<void> => {
      while (isWanted() && this.#now() <= startedAt + deadlineMs) {
        const { value: shard } = waiting.next()
        if (!shard) return
        try {
          const payload = await this.#fetchAnswers(buildSweepRequest(words, shard))
          if (!isWanted()) return
          found.push(...parseSweepShard(shard, payload))
          answers.push(readShardAnswer(payload))
        } catch (error) {
          const place = { shard: shard.index, rows: shard.rows.length }
          log.info('[ZaraSweep] shard failed', { queryChars: words.length, ...place, reason: error })
          answers.push(FAILED_SHARD)
        }
        if (isWanted()) onProgress?.(findSoFar())
      }
    }
    const workers = Math.max(1, Math.min(concurrency, shards.length))
    await Promise.all(Array.from({ length: workers }, work))

    const { hits, meta } = findSoFar()
    log.info('[ZaraSweep] sweep', { queryChars: words.length, corpus: rows.length, ...outlineOf(meta) })
    if (hits.length > 0) return { hits, meta }
    const isUnanswered = answers.every(({ hasFailed }) => hasFailed)
    return { hits, meta: { ...meta, reason: isUnanswered ? 'all_shards_failed' : 'no_hits' } }
  }
}

/** Updates results from the current rows: the user may have deleted or read a message since. */
const renewHits = (hits: readonly SweepHit[], rows: readonly CorpusRow[]): readonly SweepHit[] => {
  const rowOf = new Map(rows.map(row => [row.id, row]))
  return hits.flatMap(hit => {
    const row = rowOf.get(hit.id)
    return row ? { ...hit, ...row } : []
  })
}

const readShardAnswer = (payload: unknown): ShardAnswer => {
  const { answers, model, usage } = recordOf(payload)
  return {
    hasFailed: false,
    judged: Object.keys(recordOf(answers)).length,
    model: textOrNull(model),
    inputTokens: wireNumber(recordOf(usage).input_tokens),
  }
}

const summarize = (
  answers: readonly ShardAnswer[],
  counts: Pick<SweepReport, 'shards' | 'hits' | 'elapsedMs'>,
): SweepReport => ({
  ...counts,
  applied: counts.hits > 0,
  shardsFailed: answers.filter(({ hasFailed }) => hasFailed).length,
  judged: sumOf(answers.map(({ judged }) => judged)),
  model: answers.find(({ model }) => model !== null)?.model ?? null,
  inputTokens: sumOf(answers.map(({ inputTokens }) => inputTokens)),
})

const outlineOf = ({
  shards,
  shardsFailed,
  judged,
  hits,
  elapsedMs,
  inputTokens,
}: SweepReport): LogFacts => ({ shards, failed: shardsFailed, judged, hits, elapsedMs, inputTokens })

/**
 * Returns a key for a part of the mail. "The last seven days" begin at another moment with each search, so times within
 * the same hour count as equal.
 */
export const sweepScopeKey = ({ accountId, folderId, filters = {} }: SweepScope): string =>
  JSON.stringify({
    a: accountId ?? '',
    fo: folderId ?? '',
    at: Number(filters.hasAttachment === true),
    u: Number(filters.unread === true),
    s: Math.trunc((finiteNumber(filters.sinceMs) ?? 0) / HOUR_MS),
    fm: Number(filters.fromMe === true),
    p: filters.platform ?? '',
    fs: filters.fromSender ?? '',
    pa: filters.participant ?? '',
  })
