// Looks through the newest stored mail for messages that are meant, though they share no word with the search. Many
// requests run side by side, and whoever waits hears after each of them what was found so far.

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

/** Which part of the mail is looked through. */
export type SweepScope = NonNullable<CorpusScope>

export type Sweep = Readonly<{
  query: string
  /** Newest first. */
  rows: readonly CorpusRow[]
  /** What the user sees already. */
  excludeIds?: ReadonlySet<string>
  /** Tells apart sweeps of other rows. */
  scopeKey?: string
  /** Gets all that was found so far. It must not fail. */
  onProgress?: (findings: SweepFindings) => void
}>

type SweepOptions = BackendAccess &
  Readonly<{
    shardSize?: number
    concurrency?: number
    /** No request begins after this time. */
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
  /** Raised when the user's finds are forgotten, which ends every sweep that runs. */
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

  /** At every sign-out: the finds are the user's mail. */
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

/** What the user has deleted or read since shows as it is now. */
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

/** "The last seven days" begin at another moment with each search. Within an hour they count as the same. */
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
