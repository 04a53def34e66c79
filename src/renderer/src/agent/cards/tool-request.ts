// What questions and permission requests of the agent have in common.

import { filledText } from '#shared/read-fields.ts'
import { TOOL_ERROR_MESSAGE_TYPE } from '../blocks/render-kinds.ts'
import type { AgentMessage, WebToolCall } from '../session/types.ts'
import { parseArgs } from '../steps/tool-call.ts'

/** The id that an answer refers to. */
export const requestIdOf = (toolCall: WebToolCall): string =>
  filledText(parseArgs(toolCall).request_id) ?? toolCall.id

/** Returns the message only if it is the result of this call. */
export const resultOf = (
  toolCall: WebToolCall,
  message: AgentMessage | null | undefined,
): AgentMessage | null => (message?.role === 'tool' && message.toolCallId === toolCall.id ? message : null)

/** Whether the request ended without an answer. The message then gives the reason. */
export const isClosed = (result: AgentMessage | null): boolean =>
  result?.messageType === TOOL_ERROR_MESSAGE_TYPE
