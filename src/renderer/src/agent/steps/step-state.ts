// The state of a step, and the properties that all step components share.

import { TOOL_ERROR_MESSAGE_TYPE } from '../blocks/render-kinds.ts'
import type { AgentMessage, WebToolCall } from '../session/types.ts'
import { isErrorMessage, TOOL_DONE_MARKER } from './tool-call.ts'

export type StepInputs = Readonly<{
  toolCall: WebToolCall
  /** The result of the tool. */
  message?: AgentMessage | null
  /** The agent is waiting for this step. */
  isAsking?: boolean
}>

export type StepState = 'pending' | 'running' | 'done' | 'error'

export const stepState = (
  { message, isAsking }: StepInputs,
  hasFailed: (result: string) => boolean = isErrorMessage,
): StepState => {
  if (!message) return isAsking ? 'running' : 'pending'
  if (message === TOOL_DONE_MARKER) return 'done'
  return message.messageType === TOOL_ERROR_MESSAGE_TYPE || hasFailed(message.content) ? 'error' : 'done'
}
