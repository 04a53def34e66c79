import type { AgentPromptFile } from './agent-prompt.ts'

/** The fields of one event, with the names and values that the server gave them. */
export type AgentPayload = Readonly<Record<string, unknown>>

export type AgentMessageEventType =
  | 'message_start'
  | 'message_field'
  | 'message_field_delta'
  | 'message_field_append_item'
  | 'message_tool_call'
  | 'message_result'

export type AgentProjectEventType = 'project_field' | 'project_field_delta' | 'project_field_append_item'

/** "queued" comes only from an agent of a Dezarud team. */
export type AgentSessionState =
  'connecting' | 'attached' | 'ready' | 'asking' | 'queued' | 'recovering' | 'closed' | 'error'

/**
 * Everything that happens in a conversation with the agent, in order. `replay` marks history that the server
 * sends again.
 */
type AgentEventBody =
  | { kind: 'status'; state: AgentSessionState }
  | { kind: 'project'; projectId: string }
  | { kind: 'message'; messageType: AgentMessageEventType; payload: AgentPayload; replay?: boolean }
  | { kind: 'project-event'; eventType: AgentProjectEventType; payload: AgentPayload; replay?: boolean }
  | { kind: 'subagent-activity'; payload: AgentPayload; replay?: boolean; cursor?: string }
  | {
      kind: 'ack'
      accepted: boolean
      askId?: string
      /** The agent's own question or request, when the answer to it was refused. */
      requestId?: string
      code?: string
      message?: string
    }
  | {
      kind: 'inject-ack'
      injectId: string
      accepted: boolean
      messageId?: string
      code?: string
      message?: string
    }
  | { kind: 'ask-ended'; askId?: string; reason?: string }
  /** A message that the agent has refused while no view showed it. */
  | {
      kind: 'unsent'
      text: string
      images: readonly string[]
      files: readonly Required<AgentPromptFile>[]
    }
  | { kind: 'cursor'; cursor?: string }
  /** A failure. `message` is for logs; the user reads the text of `errorKey`. */
  | {
      kind: 'error'
      message?: string
      code?: string
      errorKey?: string
      errorParams?: Readonly<Record<string, string>>
    }
  /**
   * The last event: the main process has forgotten this request. With `isTakenOver` another view has the
   * conversation now, including the messages that the agent has not received yet.
   */
  | { kind: 'done'; isTakenOver?: boolean }

/** `reqId` is the id that the window gave the conversation when it opened it. */
export type AgentEvent = Readonly<{ reqId: string } & AgentEventBody>
