import type { EventFields } from '../../calendar/records.ts'
import type { SampleContact } from '../records.ts'

/** An event of the sample, placed by workdays from today. The calendar's owner has made it unless `from` invites. */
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
    /** By the clock of this computer; 9.5 is half past nine. Whole days have none. */
    hour?: number
    hours?: number
    days?: number
    /** The name of one that is not the main one. */
    calendar?: string
    from?: SampleContact
    guests?: readonly SampleContact[]
    /** An RRULE. The series has begun some weeks ago. */
    rule?: string
    /** Dates of the series, counted from the next one: one is moved by some hours, one is left out. */
    movedDate?: Readonly<{ date: number; byHours: number; title?: string }>
    leftOutDate?: number
    /** One guest would like it some hours later. */
    proposesHoursLater?: number
    /** The organizer cancels it in the end, after everybody has answered. */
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
