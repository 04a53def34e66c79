// The people of a meeting as rows over one day.

import { sameEmail } from '#shared/mail/addresses.ts'
import type { AttendeeFreeBusyResult, FreeBusyBlock } from '#shared/types/calendar-accounts.ts'
import { blocksToDayBlocks, type DayBlock, type SlotStatus, spanOf } from './availability.ts'

export type PersonDay = Readonly<{ email: string; status: 'known' | 'unknown'; blocks: readonly DayBlock[] }>

export type PersonRow = Readonly<{
  email: string
  label: string
  isUnknown: boolean
  blocks: readonly DayBlock[]
  status: SlotStatus
}>

/** The current time of the meeting, and the people who already have it in their calendars. */
export type BookedSlot = Readonly<{ startMs: number; endMs: number; people: ReadonlySet<string> }>

type Day = Readonly<{
  date: string
  zone: string
  answer: AttendeeFreeBusyResult | null
  booked: BookedSlot | null
}>

export const dayOfPerson = (email: string, { date, zone, answer, booked }: Day): PersonDay => {
  const schedule = answer?.schedules.find(candidate => sameEmail(candidate.email, email))
  if (schedule?.status !== 'known') return { email, status: 'unknown', blocks: [] }
  const others = booked?.people.has(email) ? withoutMeeting(schedule.blocks, booked, zone) : schedule.blocks
  return { email, status: 'known', blocks: blocksToDayBlocks(others, date, zone) }
}

/**
 * Adds the busy times from the user's own calendars. With these, the user's times are known even if the server cannot
 * read them.
 */
export const addOwnBlocks = (user: PersonDay, blocks: readonly DayBlock[]): PersonDay =>
  blocks.length === 0 ? user : { ...user, status: 'known', blocks: [...user.blocks, ...blocks] }

/** Removes the meeting itself from the busy times. Another event at the same time has its own block, which stays. */
const withoutMeeting = (
  blocks: readonly FreeBusyBlock[],
  { startMs, endMs }: BookedSlot,
  zone: string,
): readonly FreeBusyBlock[] => {
  const own = blocks.findIndex(block => {
    const span = spanOf(block, zone)
    return span?.startMs === startMs && span.endMs === endMs
  })
  return own < 0 ? blocks : blocks.toSpliced(own, 1)
}
