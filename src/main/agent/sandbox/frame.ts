import type { AgentMessageEventType, AgentPayload, AgentProjectEventType } from '#shared/types/agent-event.ts'

type AskAck = { askId?: string; questionId?: string; requestId?: string }
type Rejection = { accepted: false; rejectedCode?: string; rejectedMessage?: string }

/** A frame from the sandbox. Optional fields are undefined when the frame does not contain them. */
export type QevFrame = Readonly<
  | { type: 'sys.ready' | 'sys.ping' | 'sys.recovering' | 'sys.recovered' | 'sys.drain' }
  | { type: 'sys.cursor'; cursor: string }
  | { type: 'sys.project_minted'; projectId: string }
  | { type: 'sys.bye'; reason?: string }
  | QevErrorFrame
  | QevAck
  | QevInjectAck
  | QevAskEnded
  | { type: 'message'; messageType: AgentMessageEventType; payload: AgentPayload; replay: boolean }
  | { type: 'project'; eventType: AgentProjectEventType; payload: AgentPayload; replay: boolean }
  | { type: 'subagent-activity'; payload: AgentPayload; replay: boolean; cursor?: string; askId?: string }
  /** The whole frame of an event that this version does not know. */
  | { type: 'oc.event'; payload: AgentPayload }
  | { type: 'unknown'; rawType: string }
>

export type QevAskEnded = Readonly<{ type: 'qev.ask.ended'; askId?: string; reason?: string }>

export type QevErrorFrame = Readonly<{
  type: 'sys.error'
  message?: string
  code?: string
  fatal?: boolean
  retryAfterMs?: number
}>

/** Confirms a prompt or, with the id of a question or request, the user's answer. */
export type QevAck = Readonly<
  { type: 'qev.ack'; injectId?: never } & AskAck & ({ accepted: true } | Rejection)
>

/** Confirms a message that was added to a running turn. */
export type QevInjectAck = Readonly<
  { type: 'qev.ack'; injectId: string } & ({ accepted: true; messageId?: string; code?: string } | Rejection)
>
