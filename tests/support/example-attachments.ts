import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'

/** An e-mail, as a question for the agent can refer to it. */
export const ATTACHED_EMAIL = {
  subject: 'Lamps',
  from: 'Ann',
  messageId: 'm2',
  threadId: '',
  platform: 'gmail',
  accountEmail: '',
} as const

export const ATTACHED_EVENT = { event_id: 'e1', source: 'google', title: 'Review' } as CalendarAttachPayload
