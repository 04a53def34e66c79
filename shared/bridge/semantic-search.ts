import type {
  SemanticSearch,
  SemanticSearchResult,
  SweepBatch,
  SweepFindings,
  SweepRequest,
} from '#shared/types/semantic-search.ts'
import { event, operation } from './table.ts'

/** The part of the `mail` namespace that asks the assistant. It is part of `mailTable`. */
export const semanticSearchTable = {
  searchSemantic: operation<[search: SemanticSearch], SemanticSearchResult>(),
  searchSweep: operation<[request: SweepRequest], SweepFindings>(),
  /** Goes to the window that has started the sweep, while it runs. */
  onSweepBatch: event<SweepBatch>(),
} as const
