import type { AgentMessageEventType, AgentPayload, AgentProjectEventType } from '#shared/types/agent-event.ts'

type AskAck = { askId?: string; questionId?: string; requestId?: string }
type Rejection = { accepted: false; rejectedCode?: string; rejectedMessage?: string }

/** What the sandbox says in one frame. Optional fields are absent when the frame does not carry them. */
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

/** The answer to an ask or, with a question or request id, to what the user answered. */
export type QevAck = Readonly<
  { type: 'qev.ack'; injectId?: never } & AskAck & ({ accepted: true } | Rejection)
>

/** The answer to a message that joined a running turn. */
export type QevInjectAck = Readonly<
  { type: 'qev.ack'; injectId: string } & ({ accepted: true; messageId?: string; code?: string } | Rejection)
>
