// Shows which mail the condition of a rule would match. The server's answer is preferred; if there is none, this device
// estimates.

import { wireTime } from '#main/foundation/absolute-time.ts'
import { isRecord, recordOf, textOf } from '#shared/outside-values.ts'
import { stringsIn, type WireRecord, wholeNumber } from '#shared/read-fields.ts'
import type { RuleMatchSample, RulePreviewResult } from '#shared/types/email-rules.ts'

export type ServerRulePreview = Readonly<{
  samples: readonly RuleMatchSample[]
  totalMatched: number
  /** True when all mail was checked, so that no sample means no match. */
  complete: boolean
}>

type Window = Readonly<{ days: number; limit: number }>
type FallbackReason = 'condition_too_long' | 'server_incomplete' | 'server_error'

/**
 * The server may throw, since that only leads to the estimate. The fallback is the last resort, so
 * its rejection reaches the caller.
 */
type Collaborators = Readonly<{
  server: (
    request: Window & Readonly<{ condition: string; actions: readonly string[] }>,
  ) => Promise<ServerRulePreview>
  onFallback?: (reason: FallbackReason, error?: unknown) => void
  fallback: (
    request: Window & Readonly<{ condition: string }>,
  ) => Promise<Omit<RulePreviewResult, 'source' | 'totalMatched'>>
}>

const DEFAULT_DAYS = 30
const DEFAULT_LIMIT = 5
const RULE_PREVIEW_MAX_LIMIT = 20
const RULE_PREVIEW_MAX_CONDITION_CHARS = 2000
/**
 * The two limits differ, so a request for 60 days asks the server for 60 but the estimate for 30.
 */
const RULE_PREVIEW_SERVER_MAX_DAYS = 90
const RULE_PREVIEW_FALLBACK_MAX_DAYS = 30

/** The request comes unchecked from a window. Rejects only when the estimate does. */
export const previewRuleMatches = async (
  request: unknown,
  { server, onFallback, fallback }: Collaborators,
): Promise<RulePreviewResult> => {
  const asked = recordOf(request)
  const condition = textOf(asked.condition).trim()
  if (!condition) return { applied: false, reason: 'empty_condition', samples: [] }
  const days = wholeNumber(asked.days) ?? DEFAULT_DAYS
  // The limit is settled once for both ways, while the days are clamped separately for each.
  const limit = clampTo(RULE_PREVIEW_MAX_LIMIT, wholeNumber(asked.limit) ?? DEFAULT_LIMIT)

  const askServer = async (): Promise<RulePreviewResult | undefined> => {
    // Spreading the string counts code points, so an emoji outside the basic plane counts as one
    // and not as two. A longer condition skips the server, but the estimate still gets it in full.
    if ([...condition].length > RULE_PREVIEW_MAX_CONDITION_CHARS) {
      onFallback?.('condition_too_long')
      return undefined
    }
    try {
      const { samples, totalMatched, complete } = await server({
        condition,
        actions: cleanRuleActions(asked.actions),
        days: clampTo(RULE_PREVIEW_SERVER_MAX_DAYS, days),
        limit,
      })
      // An empty list is accepted only from a complete check. Otherwise "no match" would be
      // unproven, and the estimate is asked. The samples are cut here too, in case the server
      // sends more than the limit.
      if (samples.length > 0 || complete)
        return { applied: true, source: 'server', samples: samples.slice(0, limit), totalMatched }
      onFallback?.('server_incomplete')
    } catch (error) {
      onFallback?.('server_error', error)
    }
    return undefined
  }

  const answer = await askServer()
  if (answer) return answer
  const estimate = await fallback({ condition, days: clampTo(RULE_PREVIEW_FALLBACK_MAX_DAYS, days), limit })
  // An estimate carries no total, because it knows only its own samples.
  return { ...estimate, source: 'client' }
}

/**
 * Throws if there is no list of matches, so that a malformed answer is not taken for "nothing
 * matched". Entries that are no records or have no thread id are skipped.
 */
export const normalizeRulePreviewResponse = (answer: unknown): ServerRulePreview => {
  const { matches, total_matched: total, complete } = recordOf(answer)
  if (!Array.isArray(matches)) throw new Error('rule preview response has no matches array')
  const samples = new Map<string, RuleMatchSample>()
  for (const match of matches.filter(isRecord)) {
    const id = textOf(match.thread_id).trim()
    // The first match of a thread stands for it. With three matches in two threads and a reported
    // total of 1, there are two samples and the total is raised to 2.
    if (id && !samples.has(id)) samples.set(id, parseSample(id, match))
  }
  return {
    samples: [...samples.values()],
    totalMatched: Math.max(wholeNumber(total) ?? 0, samples.size),
    complete: complete === true,
  }
}

const parseSample = (id: string, match: WireRecord): RuleMatchSample => {
  const wouldDo = textOf(match.would_do).trim()
  return {
    id,
    subject: textOf(match.subject),
    from: textOf(match.from),
    snippet: textOf(match.snippet),
    date: wireTime(match.date) ?? null,
    ...(wouldDo && { wouldDo }),
  }
}

const cleanRuleActions = (actions: unknown): readonly string[] =>
  stringsIn(actions)
    .map(action => action.trim())
    .filter(action => action !== '')

/**
 * The lower bound is always 1, so neither zero nor a negative number gets through: -3 becomes 1,
 * and 50 with a highest value of 20 becomes 20.
 */
const clampTo = (highest: number, value: number): number => Math.min(Math.max(value, 1), highest)
