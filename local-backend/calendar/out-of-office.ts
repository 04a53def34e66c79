// A block in the calendar that declines the meetings which fall into it.

import type { CalendarContext } from './calendars.ts'
import { changeEvent } from './event-changes.ts'
import { ownGuest, readOnlyReasonOf, roleIn } from './event-record.ts'
import { noteOwnAnswer } from './guest-answers.ts'
import { tellOrganizer } from './meeting-mail.ts'
import { occurrencesWithin, spanOf, touches } from './occurrences.ts'
import type { Occurrence, StoredEvent } from './records.ts'

/**
 * For an invitation that has just come, to all dates or to one, or that asks anew. What an absence had left open `before`,
 * or what the user had agreed to all the same, stays theirs to answer.
 */
export const declineWhileAway = (
  context: CalendarContext,
  invited: Occurrence,
  before?: StoredEvent,
): void => {
  const { calendars } = context
  const blocks = calendars.events.filter(
    ({ accountId, outOfOffice }) =>
      accountId === invited.event.accountId && outOfOffice && outOfOffice.autoDecline !== 'none',
  )
  const responseTo = (meeting: Occurrence) => ownGuest(calendars, meeting)?.response
  const isUnanswered = (meeting: Occurrence): boolean =>
    (invited.originalStart === undefined || meeting.id === invited.id) &&
    responseTo(meeting) === 'needsAction'
  for (const { id } of blocks) {
    const block = calendars.get(id)
    // Another block may have declined it just now.
    const { event } = calendars.get(invited.event.id)
    const spared = meetingsWithin(block, before ? [before] : []).filter(
      meeting => responseTo(meeting) !== 'declined',
    )
    const isNew = ({ id }: Occurrence): boolean => !spared.some(meeting => meeting.id === id)
    declineAll(context, block, meetingsWithin(block, [event]).filter(isUnanswered).filter(isNew))
  }
}

/**
 * For a block that declines what stands already. Of a changed one only what it did not cover `before`: the user may have
 * agreed to the rest since.
 */
export const declineStanding = (context: CalendarContext, block: Occurrence, before?: Occurrence): void => {
  if (block.outOfOffice?.autoDecline !== 'all') return
  const others = context.calendars.events.filter(
    ({ id, accountId }) => id !== block.event.id && accountId === block.event.accountId,
  )
  const settled = before?.outOfOffice?.autoDecline === 'all' ? insideOf(before) : undefined
  const isNew = (meeting: Occurrence): boolean => !settled || !touches(meeting, ...settled)
  declineAll(context, block, meetingsWithin(block, others).filter(isNew))
}

/** What only begins when the block ends does not fall into it. */
const insideOf = (block: Occurrence): readonly [fromMs: number, toMs: number] => {
  const { startMs, endMs } = spanOf(block)
  return [startMs + 1, endMs - 1]
}

const meetingsWithin = (block: Occurrence, events: readonly StoredEvent[]): readonly Occurrence[] =>
  events.flatMap(event => occurrencesWithin(event, ...insideOf(block)))

const declineAll = (context: CalendarContext, block: Occurrence, meetings: readonly Occurrence[]): void => {
  const { calendars } = context
  for (const meeting of meetings) {
    const isOpen = roleIn(calendars, meeting) === 'invitee' && !readOnlyReasonOf(calendars, meeting)
    const response = ownGuest(calendars, meeting)?.response
    // The organiser has heard it already.
    if (!isOpen || !response || response === 'declined' || meeting.isAllDay) continue
    const current = calendars.get(meeting.id)
    changeEvent(calendars, current, { declinedBy: { blockId: block.event.id, at: Date.now() } }, 'single')
    const { answered } = noteOwnAnswer(context, calendars.get(meeting.id), 'declined', 'single')
    tellOrganizer(context, answered, 'declined', block.outOfOffice?.declineMessage ?? undefined)
  }
}
