// What the assistant proposes for an event that is being edited, field by field.

import type { CalendarDraft } from '#renderer/core/ports/calendar-agent-port.ts'
import type { RecurringScope } from '#shared/types/calendar-event.ts'

export type ReviewValues = Readonly<{
  summary: string
  description: string
  location: Readonly<{ location: string; meetingLink: string }>
  /** As in the field for guests, and the addresses of those who need not come, sorted. */
  attendees: Readonly<{ attendees: string; optional: readonly string[] }>
  when: Readonly<{ startLocal: string; endLocal: string; allDay: boolean; timeZone: string }>
  onlineMeeting: boolean
  scope: RecurringScope
}>

export type ReviewField = keyof ReviewValues

export type ReviewChange<Field extends ReviewField = ReviewField> = Readonly<{
  field: Field
  before: ReviewValues[Field]
  after: ReviewValues[Field]
  /** It stands in the form, or has stood there until the user changed it. */
  selected: boolean
  /** Of a scope: the user had set the switch for the meeting before. */
  preserveMeeting: boolean
}>

export type AgentReview = Readonly<{
  /** The file with the proposal. */
  draft: CalendarDraft
  changes: readonly ReviewChange[]
}>
