import type { EventFields } from '../../calendar/records.ts'
import type { SampleContact } from '../records.ts'

/**
 * A sample event, dated in workdays from today. The calendar's owner is the organiser unless `from` names
 * somebody else.
 */
export type PlannedEvent = Partial<
  Pick<
    EventFields,
    | 'description'
    | 'descriptionFormat'
    | 'location'
    | 'reminder'
    | 'colorId'
    | 'isFree'
    | 'meeting'
    | 'status'
    | 'outOfOffice'
    | 'attachments'
  >
> &
  Readonly<{
    title: string
    workday: number
    /** The start in this computer's time zone: 9.5 is half past nine. Absent for all-day events. */
    hour?: number
    hours?: number
    days?: number
    /** The name of the calendar, if it is not the main one. */
    calendar?: string
    from?: SampleContact
    guests?: readonly SampleContact[]
    /** The RRULE of a series that began some weeks ago. */
    rule?: string
    /**
     * Dates of the series, counted from the next one: one that is moved by some hours, and one that is
     * deleted.
     */
    movedDate?: Readonly<{ date: number; byHours: number; title?: string }>
    leftOutDate?: number
    /** A guest proposes a time that is this many hours later. */
    proposesHoursLater?: number
    /** Whether the organiser cancels the event after everybody has answered. */
    isCalledOff?: boolean
    notes?: Readonly<{
      markdown: string
      actionItems: readonly Readonly<{ task: string; assignee?: string; deadline?: string }>[]
    }>
  }>

export type PlannedCalendar = Readonly<{
  name: string
  color: string
  access: 'owner' | 'writer' | 'reader'
  isSelected: boolean
}>
