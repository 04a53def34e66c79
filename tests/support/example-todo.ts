import type { AgentTodo, TodoAgentAction, TodoMeta } from '#shared/types/agent-todo.ts'

/** Creates a to-do that comes from a message. */
export const exampleTodo = ({
  meta,
  ...fields
}: Partial<Omit<AgentTodo, 'meta'>> & { meta?: TodoMeta } = {}): AgentTodo => ({
  id: 'todo',
  kind: 'mail',
  category: 'needs_you',
  categoryLabel: null,
  categoryOrder: null,
  subcategory: null,
  subcategoryLabel: null,
  text: 'Answer Ben',
  summary: null,
  agentPrompt: null,
  status: 'active',
  staleReason: null,
  updatedAt: null,
  firstSeenAt: null,
  lastUserActionAt: null,
  processedThreadTs: null,
  recommendedSkills: [],
  matchedRules: [],
  flagReason: null,
  brief: null,
  projectId: null,
  projectOrigin: null,
  runStatus: null,
  startTime: null,
  endTime: null,
  isAllDay: false,
  organizer: null,
  ...fields,
  meta: { accountEmail: 'ada@example.com', platform: 'gmail', messageId: 'm1', threadId: 't1', ...meta },
})

/** Creates an action that the agent offers for a to-do. */
export const exampleTodoAction = (fields: Partial<TodoAgentAction> = {}): TodoAgentAction => ({
  id: '',
  kind: 'agentic',
  label: 'Do it',
  prompt: '',
  actionType: null,
  suggestedFolder: null,
  suggestedTitle: null,
  suggestedLocation: null,
  suggestedStartTime: null,
  suggestedEndTime: null,
  suggestedTimezone: null,
  structuredData: null,
  extractedData: null,
  ...fields,
})
