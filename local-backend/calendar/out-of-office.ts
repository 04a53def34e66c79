// Lets out-of-office blocks decline the meetings that fall into them.

import type { CalendarContext } from './calendars.ts'
import { changeEvent } from './event-changes.ts'
import { ownGuest, readOnlyReasonOf, roleIn } from './event-record.ts'
import { recordOwnAnswer } from './guest-answers.ts'
import { mailOrganizer } from './meeting-mail.ts'
import { occurrencesWithin, spanOf, touches } from './occurrences.ts'
import type { Occurrence, StoredEvent } from './records.ts'

/**
 * Declines a new or renewed invitation if the user is away. Dates that fell into the absence `before` and
 * were not declined then are left to the user.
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
 * Declines existing meetings that fall into a new or changed block. A changed block only declines what it did
 * not cover `before`, because the user may have accepted the rest since.
 */
export const declineExistingMeetings = (
  context: CalendarContext,
  block: Occurrence,
  before?: Occurrence,
): void => {
  if (block.outOfOffice?.autoDecline !== 'all') return
  const others = context.calendars.events.filter(
    ({ id, accountId }) => id !== block.event.id && accountId === block.event.accountId,
  )
  const settled = before?.outOfOffice?.autoDecline === 'all' ? coveredTimeOf(before) : undefined
  const isNew = (meeting: Occurrence): boolean => !settled || !touches(meeting, ...settled)
  declineAll(context, block, meetingsWithin(block, others).filter(isNew))
}

/** The time that a block covers. A meeting that begins when the block ends does not fall into it. */
const coveredTimeOf = (block: Occurrence): readonly [fromMs: number, toMs: number] => {
  const { startMs, endMs } = spanOf(block)
  return [startMs + 1, endMs - 1]
}

const meetingsWithin = (block: Occurrence, events: readonly StoredEvent[]): readonly Occurrence[] =>
  events.flatMap(event => occurrencesWithin(event, ...coveredTimeOf(block)))

const declineAll = (context: CalendarContext, block: Occurrence, meetings: readonly Occurrence[]): void => {
  const { calendars } = context
  for (const meeting of meetings) {
    const isOpen = roleIn(calendars, meeting) === 'invitee' && !readOnlyReasonOf(calendars, meeting)
    const response = ownGuest(calendars, meeting)?.response
    // Meetings that are declined already are left out: their organisers know.
    if (!isOpen || !response || response === 'declined' || meeting.isAllDay) continue
    const current = calendars.get(meeting.id)
    changeEvent(calendars, current, { declinedBy: { blockId: block.event.id, at: Date.now() } }, 'single')
    const { answered } = recordOwnAnswer(context, calendars.get(meeting.id), 'declined', 'single')
    mailOrganizer(context, answered, 'declined', block.outOfOffice?.declineMessage ?? undefined)
  }
}
