import { inject } from 'vue'
import { AGENT_ATTACH_KEY, type EmailThreadContextEntry } from '#renderer/core/ports/agent-attach-port.ts'
import type { AgentEmailRef } from '#renderer/core/ports/agent-dock.ts'
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'

export type AgentAttach = NonNullable<ReturnType<typeof useAgentAttach>>

/** Attaches e-mails and events to the assistant's next message. Null in a window without the assistant's screen. */
export const useAgentAttach = () => {
  const requestAttach = inject(AGENT_ATTACH_KEY, null)
  return (
    requestAttach && {
      attachEmail: (email: AgentEmailRef, thread: readonly EmailThreadContextEntry[]) =>
        requestAttach({ kind: 'email', email, thread }),
      attachCalendar: (event: CalendarAttachPayload) => requestAttach({ kind: 'calendar', event }),
    }
  )
}
