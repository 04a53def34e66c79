// A booking link as the editor shows it: every field can be typed into, and no text is ever null.

import type {
  SchedulingAssignmentMode,
  SchedulingEventTypeStatus,
  SchedulingLocationType,
  SchedulingQuestionType,
  SchedulingVideoProviderId,
} from '#shared/types/scheduling.ts'
import type { BookingWindowType } from './booking-window.ts'

export type QuestionDraft = {
  id: string
  label: string
  type: SchedulingQuestionType
  required: boolean
  options?: string[]
}

export type EventTypeDraft = {
  name: string
  assignmentMode: SchedulingAssignmentMode
  slug: string
  /** The user has chosen the slug, so that it no longer follows the name. */
  slugTouched: boolean
  description: string
  durationMinutes: number
  color: string
  locationType: SchedulingLocationType
  locationValue: string
  bufferBeforeMinutes: number
  bufferAfterMinutes: number
  minNoticeHours: number
  /** As typed; empty for no limit. */
  maxBookingsPerDay: string
  schedulingWindowType: BookingWindowType
  schedulingWindowDays: number
  /** Such as "2027-03-01"; so is the end. */
  schedulingWindowStart: string
  schedulingWindowEnd: string
  startTimeIncrementMinutes: number
  confirmationMessage: string
  isSecret: boolean
  videoProvider: SchedulingVideoProviderId
  /** Empty: the link follows the user's default schedule. */
  availabilityScheduleId: string
  /** Empty for the default calendar. */
  calendarId: string
  timezone: string
  status: SchedulingEventTypeStatus
  customQuestions: QuestionDraft[]
}
