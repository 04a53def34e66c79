import type { AIConversationEvent, AINavigation } from '#shared/types/ai-conversation.ts'
import { event } from './table.ts'

/** Events of the assistant that changes mail. */
export const aiTable = {
  onEvent: event<AIConversationEvent>(),
  onNavigate: event<AINavigation>(),
} as const
