// Messages of a conversation with the agent, as its client keeps them.

import type { AgentMessage, AgentToolCall } from '#renderer/agent/session/types.ts'

export const userMessage = (id: string, more: Partial<AgentMessage> = {}): AgentMessage => ({
  id,
  role: 'user',
  content: `I ask ${id}`,
  toolCalls: [],
  ...more,
})

export const answer = (
  id: string,
  content: string,
  ...toolCalls: readonly AgentToolCall[]
): AgentMessage => ({
  id,
  role: 'assistant',
  content,
  toolCalls,
})

export const toolCall = (id: string, name: string, args: unknown = {}): AgentToolCall => ({
  id,
  name,
  args: typeof args === 'string' ? args : JSON.stringify(args),
})

/** Creates the result of a tool call. Its id is that of the call with an "r" in front. */
export const toolResult = (
  callId: string,
  content: unknown = 'Done.',
  more: Partial<AgentMessage> = {},
): AgentMessage => ({
  id: `r${callId}`,
  role: 'tool',
  toolCallId: callId,
  content: typeof content === 'string' ? content : JSON.stringify(content),
  toolCalls: [],
  ...more,
})

export const failedResult = (callId: string): AgentMessage =>
  toolResult(callId, 'Error: it broke', { messageType: 'opencode_tool_error' })
