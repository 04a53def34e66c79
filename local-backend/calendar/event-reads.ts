// Lists and searches events.

import { calendarSearchTerms } from '#shared/calendar/event-search.ts'
import { accountTroubles, calendarTroubles } from '../mail/accounts.ts'
import { calendarRefusal } from './calendar-refusal.ts'
import { type CalendarContext, PLATFORMS } from './calendars.ts'
import { eventRecord, meetingsDeclinedBy, ownGuest, readOnlyReasonOf } from './event-record.ts'
import type { Search, Window } from './event-shapes.ts'
import { plainDescriptionOf } from './meeting-file.ts'
import { occurrencesWithin, spanOf } from './occurrences.ts'
import type { Occurrence, StoredEvent } from './records.ts'

type Scopes = Search['scopes']

/**
 * Listing and searching share read, which also reports the accounts that could not be read.
 * Reminders expand the stored events directly and carry no such report.
 */
export const eventReads = (context: CalendarContext) => {
  const { store, calendars } = context

  /**
   * Reads the events of a time window. Accounts whose provider does not answer are listed with the reason.
   */
  const read = (start: string, end: string, isWanted: (event: StoredEvent) => boolean) => {
    // Calendar troubles come second, so their reason replaces the mail one when an account has
    // both.
    const reasons = new Map([
      ...[...store.of(accountTroubles).keys()].map(id => [id, 'provider_read_failed'] as const),
      ...store.of(calendarTroubles),
    ])
    const issues = calendars.mailboxes.flatMap(({ accountId, provider }) => {
      const reason = reasons.get(accountId)
      return reason ? { provider: PLATFORMS[provider], account_id: accountId, reason } : []
    })
    // Series are expanded before sorting, so that dates of different events interleave. The start
    // is worked out once per occurrence instead of in each comparison, and is dropped again
    // afterwards.
    const occurrences = calendars.events
      .filter(event => !reasons.has(event.accountId) && isWanted(event))
      .flatMap(event => occurrencesWithin(event, Date.parse(start), Date.parse(end)))
      .map(occurrence => ({ occurrence, ...spanOf(occurrence) }))
      .sort((one, other) => one.startMs - other.startMs)
      .map(({ occurrence }) => occurrence)
    return { occurrences, read_coverage: { complete: issues.length === 0, issues } }
  }

  const isInScopes = (scopes: Scopes) => {
    // Scopes are resolved once, not per event. An unknown account or calendar is dropped, so a
    // list without a match lets no event through. Events are compared with the id of the calendar
    // that was found, not with the id in the request.
    const wanted = scopes.flatMap(({ account_id: accountId, calendar_id: calendarId }) => {
      const owner = calendars.owners.find(candidate => candidate.accountId === accountId)
      return (owner && calendars.findCalendar(owner, calendarId)) ?? []
    })
    return ({ accountId, calendarId }: StoredEvent) =>
      wanted.some(calendar => calendar.accountId === accountId && calendar.id === calendarId)
  }

  return {
    listEvents({ start, end, calendar_ids: ids, calendar_scopes: scopes }: Window) {
      // An id alone does not name its account, so each owner with a matching calendar adds a
      // scope.
      const named = ids?.split(',').flatMap(id =>
        calendars.owners.flatMap(owner => {
          const calendar = calendars.findCalendar(owner, id)
          return calendar ? { account_id: calendar.accountId, calendar_id: calendar.id } : []
        }),
      )
      // A missing list lets all events through, an empty one none. When both are given, an event
      // must pass both.
      const [isNamed, isScoped] = [named, scopes].map(list => (list ? isInScopes(list) : () => true))
      const { occurrences, read_coverage } = read(
        start,
        end,
        event => isNamed?.(event) === true && isScoped?.(event) === true,
      )
      return { events: occurrences.map(occurrence => eventRecord(context, occurrence)), read_coverage }
    },

    searchEvents({ query, start, end, scopes }: Search) {
      const terms = calendarSearchTerms(query)
      const { occurrences, read_coverage } = read(start, end, isInScopes(scopes))
      // Each term has to occur, but they may be in different fields. The text is in lower case, so
      // the terms must be too. A query that yields no terms finds everything in the window that is
      // not cancelled.
      const found = occurrences.filter(occurrence => {
        const text = searchTextOf(occurrence)
        return occurrence.status !== 'cancelled' && terms.every(term => text.includes(term))
      })
      return { events: found.map(occurrence => eventRecord(context, occurrence)), read_coverage }
    },

    readEvent: (id: string, platform: string) =>
      eventRecord(context, calendars.get(id, platform), { isSingleRead: true }),

    /** Lists the reminders of events that the user is expected to attend. All-day events have none. */
    listReminders: (fromMs: number, toMs: number) =>
      calendars.events
        .flatMap(event => occurrencesWithin(event, fromMs, toMs))
        .filter(
          occurrence =>
            occurrence.reminder.mode !== 'none' &&
            !occurrence.isAllDay &&
            !occurrence.outOfOffice &&
            !readOnlyReasonOf(calendars, occurrence) &&
            ownGuest(calendars, occurrence)?.response !== 'declined',
        )
        .map(occurrence => ({
          id: occurrence.id,
          platform: PLATFORMS[calendars.ownerOf(occurrence.event).provider],
          title: occurrence.title,
          startMs: spanOf(occurrence).startMs,
          reminder: occurrence.reminder,
        })),

    listDeclinedMeetings(id: string, platform: string) {
      const block = calendars.get(id, platform)
      if (!block.outOfOffice)
        throw calendarRefusal(404, 'not_found', 'Only an out-of-office block declines meetings')
      // Declined meetings point to the stored event of the block, so each date of a repeating
      // block gives the same list. The declined_count in eventRecord comes from the same lookup,
      // so the two agree.
      const meetings = meetingsDeclinedBy(calendars, block.event.id).map(meeting => {
        const { startMs, endMs } = spanOf(meeting)
        return {
          id: meeting.id,
          calendar_id: meeting.event.calendarId,
          title: meeting.title,
          start: new Date(startMs).toISOString(),
          end: new Date(endMs).toISOString(),
          is_all_day: meeting.isAllDay,
          timezone: meeting.timeZone,
          organizer_name: meeting.organizer?.name,
          organizer_email: meeting.organizer?.address,
          declined_at: meeting.declinedBy && new Date(meeting.declinedBy.at).toISOString(),
          declined_by: 'vedovud',
          can_change_response: !readOnlyReasonOf(calendars, meeting),
        }
      })
      // The whole list is sent, hence truncated is false and the count is its length.
      return {
        ooo_event_id: id,
        decline_handled_by: 'vedovud',
        declined_count: meetings.length,
        truncated: false,
        meetings,
      }
    },
  }
}

const searchTextOf = (occurrence: Occurrence): string => {
  const { title, location, organizer, guests } = occurrence
  // The plain form keeps HTML tags out of the search.
  const description = plainDescriptionOf(occurrence)
  // The line breaks keep a term from matching across two fields: the title 'Plan' next to the
  // location 'Ned' is not found by 'planned'.
  return [
    title,
    description,
    location,
    ...[organizer, ...guests].flatMap(person => [person?.name, person?.address]),
  ]
    .filter(Boolean)
    .join('\n')
    .toLowerCase()
}
