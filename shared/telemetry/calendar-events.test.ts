/*
 * Builds three calendar events and compares their names and properties, as lines of text, with the
 * expected ones.
 */
import { expect, test } from 'vitest'
import {
  buildCalendarSearchEvent,
  buildFreeBusyQueryFailed,
  buildFreeBusyQuerySucceeded,
} from './calendar-events.ts'

test('reports a search without its text, and a meeting without its exact number of guests', () => {
  // The query is not a property of CalendarSearchReport and has to be missing from the event
  // below.
  const search = { query: 'salary', superseded: true, partial: false, calendar_count: 3, query_length: 6 }
  const freeBusy = { platform: 'google', attendeeCount: 12 }
  const events = [
    buildCalendarSearchEvent('calendar_search_succeeded', search),
    buildFreeBusyQuerySucceeded({ ...freeBusy, durationMs: 70, coverage: 'partial', throttled: false }),
    buildFreeBusyQueryFailed({ ...freeBusy, reason: 'ipc_error' }),
  ]
  // The slice skips domain and event_version, which buildEvent puts first. The order of the
  // remaining properties is compared too.
  expect(
    events.map(({ name, properties }) => [name, ...Object.entries(properties).slice(2)].join(' ')),
  ).toEqual([
    'calendar_search_succeeded calendar_count,3 query_length,6 partial,false superseded,true',
    'calendar_freebusy_query_succeeded platform,google attendee_count_bucket,11-20 duration_ms,70 coverage,partial throttled,false',
    'calendar_freebusy_query_failed platform,google attendee_count_bucket,11-20 reason,ipc_error',
  ])
})
