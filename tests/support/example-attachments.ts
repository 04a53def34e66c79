import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'

/** What a question for the agent can be about. */
export const ATTACHED_EMAIL = {
  subject: 'Lamps',
  from: 'Ann',
  messageId: 'm2',
  threadId: '',
  platform: 'gmail',
  accountEmail: '',
} as const

export const ATTACHED_EVENT = { event_id: 'e1', source: 'google', title: 'Review' } as CalendarAttachPayload
