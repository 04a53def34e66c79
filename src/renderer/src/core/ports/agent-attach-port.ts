// Puts an e-mail or an event into the prompt on the assistant's screen. A window's root component provides this;
// without it no screen offers the action.

import type { InjectionKey } from 'vue'
import type { AgentEmailRef } from './agent-dock.ts'
import type { CalendarAttachPayload } from './calendar-attachment.ts'

/** One message of a conversation, as the assistant reads it. */
export type EmailThreadContextEntry = Readonly<{
  from?: string
  to?: readonly string[]
  date?: string
  body: string
}>

export type AgentAttachment =
  | Readonly<{
      kind: 'email'
      email: AgentEmailRef
      thread: readonly EmailThreadContextEntry[]
    }>
  | Readonly<{ kind: 'calendar'; event: CalendarAttachPayload }>

export type RequestAttach = (attachment: AgentAttachment) => void

export const AGENT_ATTACH_KEY: InjectionKey<RequestAttach> = Symbol('agentAttach')
