import type {
  SemanticSearch,
  SemanticSearchResult,
  SweepBatch,
  SweepFindings,
  SweepRequest,
} from '#shared/types/semantic-search.ts'
import { event, operation } from './table.ts'

/** The part of the `mail` namespace that asks the assistant. It joins that table with its handlers. */
export const semanticSearchTable = {
  searchSemantic: operation<[search: SemanticSearch], SemanticSearchResult>(),
  searchSweep: operation<[request: SweepRequest], SweepFindings>(),
  /** While a sweep runs, to the window that has asked for it. */
  onSweepBatch: event<SweepBatch>(),
} as const
