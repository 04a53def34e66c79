// Search with the assistant, which reorders the results and looks for mail that the words have missed.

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
  /** Whether the results were reordered. */
  applied: boolean
  model: string | null
  intent: SearchIntent | null
  /** From 0 to 1. */
  intentConfidence: number | null
  /** How many results were judged; `dropped` of them were removed. */
  judged: number
  dropped: number
  /** Why nothing was judged. */
  reason?: string
}>

/** The two numbers go from 0 to 1. */
type Judgement = Readonly<{ relevance: SearchRelevance; keepProbability: number; confidence: number }>

export type SemanticVerdict = Judgement & Readonly<{ emailId: string }>

export type SemanticSearch = MailSearch & Readonly<{ candidateLimit?: number }>

export type SemanticSearchResult = Readonly<{
  emails: readonly EmailRow[]
  hasMore: boolean
  /** Date of the last row before the reordering, where the next page begins. */
  nextBeforeDate: string | null
  prunedIds: readonly string[]
  semantic: SemanticReport
  verdicts: readonly SemanticVerdict[]
}>

export type SweepRequest = Readonly<{
  query: string
  filters?: MailSearchFilters
  accountId?: string
  /** Counts only together with its account. */
  folderId?: string
  /** How many of the newest messages to judge. */
  corpusLimit?: number
  excludeIds?: readonly string[]
  /** Comes back with each batch. */
  reqId?: string
}>

export type SweepHit = Judgement & CorpusRow

export type SweepReport = Readonly<{
  /** Whether anything was found. */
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

/** All hits so far. */
export type SweepFindings = Readonly<{ hits: readonly SweepHit[]; meta: SweepReport }>
export type SweepBatch = SweepFindings & Readonly<{ reqId: string }>
