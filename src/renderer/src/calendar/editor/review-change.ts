// The assistant's proposed changes to an event that is being edited, one for each field.

import type { CalendarDraft } from '#renderer/core/ports/calendar-agent-port.ts'
import type { RecurringScope } from '#shared/types/calendar-event.ts'

export type ReviewValues = Readonly<{
  summary: string
  description: string
  location: Readonly<{ location: string; meetingLink: string }>
  /** The text of the guest field, and the sorted addresses of the optional guests. */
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
  /** The proposal is in the form, or was until the user changed that field. */
  selected: boolean
  /** For a scope: the user had already set the switch for the meeting, so it keeps its value. */
  preserveMeeting: boolean
}>

export type AgentReview = Readonly<{
  /** The file that contains the proposal. */
  draft: CalendarDraft
  changes: readonly ReviewChange[]
}>
