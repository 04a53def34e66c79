import type {
  AiDraftWriteEvent,
  AiDraftWriteStart,
  ReplySuggestionRequest,
  ReplySuggestions,
} from '#shared/types/ai-write.ts'
import { event, operation } from './table.ts'

/** The assistant that writes in the composer. */
export const aiDraftWriteTable = {
  start: operation<[request: AiDraftWriteStart], true>(),
  cancel: operation<[turn: Readonly<{ reqId: string }>], true>(),
  fetchReplySuggestions: operation<[request: ReplySuggestionRequest], ReplySuggestions>(),
  /** Goes to every window, for every turn. */
  onEvent: event<AiDraftWriteEvent>(),
} as const
