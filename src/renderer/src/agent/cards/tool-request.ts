// Rules that the agent's questions and requests for permission share.

import { filledText } from '#shared/read-fields.ts'
import { TOOL_ERROR_MESSAGE_TYPE } from '../blocks/render-kinds.ts'
import type { AgentMessage, WebToolCall } from '../session/types.ts'
import { parseArgs } from '../steps/tool-call.ts'

/** To which the answer is addressed. */
export const requestIdOf = (toolCall: WebToolCall): string =>
  filledText(parseArgs(toolCall).request_id) ?? toolCall.id

/** The message, if it is the result of this very call. */
export const resultOf = (
  toolCall: WebToolCall,
  message: AgentMessage | null | undefined,
): AgentMessage | null => (message?.role === 'tool' && message.toolCallId === toolCall.id ? message : null)

/** The request has ended without an answer. The message says why. */
export const isClosed = (result: AgentMessage | null): boolean =>
  result?.messageType === TOOL_ERROR_MESSAGE_TYPE
