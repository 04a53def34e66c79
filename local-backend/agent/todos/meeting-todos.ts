/*
 * Turns calendar occurrences into to-dos and keeps those to-dos in step with the calendar.
 * Creation gathers the coming occurrences of each mailbox, sorts them together by start and keeps
 * the earliest few. Renewal looks up the occurrence by the `event_id` in the to-do's metadata and
 * builds the to-do afresh through the same function, so both give the same fields.
 */
import { openCalendar } from '../../calendar/calendar-route.ts'
import type { Calendars } from '../../calendar/calendars.ts'
import { occurrencesWithin, spanOf } from '../../calendar/occurrences.ts'
import type { Occurrence } from '../../calendar/records.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import type { UserStore } from '../../store/user-store.ts'
import type { SuggestedTodo } from './todo-records.ts'

/**
 * The window is counted from the moment of the request, 4 × 24 hours, and not in calendar days.
 */
const DAYS_AHEAD = 4
/**
 * The limit holds for all mailboxes together, since it is applied after their meetings are merged
 * and sorted.
 */
const MOST_MEETINGS = 3

/** Creates a to-do for each of the next meetings with other people. */
export const createMeetingTodos = async (store: UserStore): Promise<readonly SuggestedTodo[]> => {
  const { calendars } = await openCalendar(store)
  const nowMs = Date.now()
  // At most one occurrence of an event is taken, so a meeting that repeats daily cannot fill all
  // three places by itself.
  return calendars.mailboxes
    .flatMap(mailbox =>
      calendars
        .eventsOf(mailbox.accountId)
        .flatMap(event => occurrencesWithin(event, nowMs, nowMs + DAYS_AHEAD * 86_400_000).slice(0, 1))
        .filter(({ guests, status }) => guests.length > 0 && status !== 'cancelled')
        .map(meeting => ({ mailbox, meeting, ...spanOf(meeting) })),
    )
    .sort((one, other) => one.startMs - other.startMs)
    .slice(0, MOST_MEETINGS)
    .map(({ mailbox, meeting }) => todoOfMeeting(mailbox, meeting))
}

/** Updates a to-do from the calendar. Null when the meeting no longer takes place. */
export const renewMeetingTodo = (calendars: Calendars, todo: SuggestedTodo): SuggestedTodo | null => {
  const meeting = calendars.find(`${todo.metadata.event_id}`)
  if (!meeting || meeting.status === 'cancelled') return null
  const { status, first_seen_at, updated_at } = todo
  const renewed = todoOfMeeting(calendars.mailboxOf(meeting.event), meeting)
  return { ...todo, ...renewed, status, first_seen_at, updated_at }
}

/**
 * The to-do's id follows from the occurrence's id, so the same meeting gives the same to-do at
 * each request and can be recognised as already listed.
 */
const todoOfMeeting = ({ owner, provider }: Mailbox, meeting: Occurrence): SuggestedTodo => {
  const { id, title, location, organizer, isAllDay } = meeting
  const { startMs, endMs } = spanOf(meeting)
  const now = new Date().toISOString()
  return {
    id: `meeting-${id}`,
    kind: 'calendar',
    category: 'upcoming',
    text: title,
    status: 'active',
    start_time: new Date(startMs).toISOString(),
    end_time: new Date(endMs).toISOString(),
    is_all_day: isAllDay,
    organizer: organizer?.name ?? owner.name,
    recommended_skills: [{ slug: 'meeting-prep', display_name: 'Prepare a meeting' }],
    first_seen_at: now,
    updated_at: now,
    metadata: {
      event_id: id,
      due: new Date(startMs).toISOString(),
      account_email: owner.address,
      platform: provider,
      location: location || undefined,
      meeting_url: meeting.meeting?.url,
    },
  }
}
