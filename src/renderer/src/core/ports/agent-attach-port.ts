// Puts an e-mail or an event into the prompt of the assistant's screen. A window's root provides it; without it no screen
// offers that.

import type { InjectionKey } from 'vue'
import type { EmailRow } from '#shared/types/email.ts'
import type { AgentEmailRef } from './agent-dock.ts'
import type { CalendarAttachPayload } from './calendar-attachment.ts'

export type AgentAttachment =
  | Readonly<{
      kind: 'email'
      email: AgentEmailRef
      /** The messages whose text goes along. */
      thread: readonly EmailRow[]
    }>
  | Readonly<{ kind: 'calendar'; event: CalendarAttachPayload }>

export type RequestAttach = (attachment: AgentAttachment) => void

export const AGENT_ATTACH_KEY: InjectionKey<RequestAttach> = Symbol('agentAttach')
