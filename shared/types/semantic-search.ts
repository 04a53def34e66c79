// The assistant's judgement of a search: it reorders what was found, and looks for mail that the words have missed.

import type { EmailRow } from './email.ts'
import type { CorpusRow, MailSearch, MailSearchFilters } from './mail-search.ts'

export const SEARCH_INTENTS = [
  'person',
  'organization',
  'document',
  'event',
  'action',
  'topic',
  'literal',
] as const
export type SearchIntent = (typeof SEARCH_INTENTS)[number]

export const SEARCH_RELEVANCES = ['exact', 'related', 'unrelated'] as const
export type SearchRelevance = (typeof SEARCH_RELEVANCES)[number]

export type SemanticReport = Readonly<{
  /** The results were reordered. */
  applied: boolean
  model: string | null
  intent: SearchIntent | null
  /** 0 to 1. */
  intentConfidence: number | null
  /** How many results were looked at, and how many of them were taken out. */
  judged: number
  dropped: number
  /** Why there is no judgement. */
  reason?: string
}>

/** The two numbers go from 0 to 1. */
type Judgement = Readonly<{ relevance: SearchRelevance; keepProbability: number; confidence: number }>

export type SemanticVerdict = Judgement & Readonly<{ emailId: string }>

export type SemanticSearch = MailSearch & Readonly<{ candidateLimit?: number }>

export type SemanticSearchResult = Readonly<{
  emails: readonly EmailRow[]
  hasMore: boolean
  /** Of the last row before the reordering: the next page begins there. */
  nextBeforeDate: string | null
  prunedIds: readonly string[]
  semantic: SemanticReport
  verdicts: readonly SemanticVerdict[]
}>

export type SweepRequest = Readonly<{
  query: string
  filters?: MailSearchFilters
  accountId?: string
  /** Says something only together with its account. */
  folderId?: string
  /** How many of the newest messages are looked at. */
  corpusLimit?: number
  excludeIds?: readonly string[]
  /** Comes back with each batch. */
  reqId?: string
}>

export type SweepHit = Judgement & CorpusRow

export type SweepReport = Readonly<{
  /** Anything was found. */
  applied: boolean
  shards: number
  shardsFailed: number
  judged: number
  hits: number
  model: string | null
  elapsedMs: number
  inputTokens: number
  reason?: string
}>

/** All that was found so far. */
export type SweepFindings = Readonly<{ hits: readonly SweepHit[]; meta: SweepReport }>
export type SweepBatch = SweepFindings & Readonly<{ reqId: string }>
