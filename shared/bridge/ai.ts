import type { AIConversationEvent, AINavigation } from '#shared/types/ai-conversation.ts'
import { event } from './table.ts'

/** What the assistant that changes mail says and does. */
export const aiTable = {
  onEvent: event<AIConversationEvent>(),
  onNavigate: event<AINavigation>(),
} as const
