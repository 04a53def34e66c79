// A block in the calendar that declines the meetings which fall into it.

import type { CalendarContext } from './calendars.ts'
import { changeEvent } from './event-changes.ts'
import { ownGuest, readOnlyReasonOf, roleIn } from './event-record.ts'
import { noteOwnAnswer } from './guest-answers.ts'
import { tellOrganizer } from './meeting-mail.ts'
import { occurrencesWithin, spanOf, touches } from './occurrences.ts'
import type { Occurrence } from './records.ts'

/** For an invitation that has just come. */
export const declineWhileAway = (context: CalendarContext, invited: Occurrence): void => {
  const { calendars } = context
  const blocks = calendars.events.filter(
    ({ accountId, outOfOffice }) =>
      accountId === invited.event.accountId && outOfOffice && outOfOffice.autoDecline !== 'none',
  )
  for (const block of blocks) declineWithin(context, calendars.get(block.id), [invited.event.id])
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
  declineWithin(
    context,
    block,
    others.map(({ id }) => id),
    before?.outOfOffice?.autoDecline === 'all' ? before : undefined,
  )
}

/** What only begins when the block ends does not fall into it. */
const insideOf = (block: Occurrence): readonly [fromMs: number, toMs: number] => {
  const { startMs, endMs } = spanOf(block)
  return [startMs + 1, endMs - 1]
}

const declineWithin = (
  context: CalendarContext,
  block: Occurrence,
  eventIds: readonly string[],
  settled?: Occurrence,
): void => {
  const { calendars } = context
  const touched = eventIds.flatMap(id => occurrencesWithin(calendars.get(id).event, ...insideOf(block)))
  for (const meeting of touched) {
    if (settled && touches(meeting, ...insideOf(settled))) continue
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
