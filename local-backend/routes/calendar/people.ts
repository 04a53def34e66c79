// Reads other people's calendars and free times, and shares the user's calendars.

import { ok } from '../../answers.ts'
import { calendarRefusal } from '../../calendar/calendar-refusal.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'
import {
  ColleagueWindow,
  FreeBusyQuestion,
  SharingAccount,
  SharingGrant,
  SharingRole,
} from '../../calendar/event-shapes.ts'

const API = '/api/ai-calendar'
/**
 * The literal type is kept so that the endpoints built from it remain exact types as well.
 */
const SHARES = `${API}/sharing/permissions` as const

/**
 * Options shared by all routes here. Without a calendar there is nothing to share or compare, so
 * even the reading routes answer 404 instead of an empty list. The refusal is not thrown: only its
 * answer is taken and returned.
 */
const forCalendars = {
  answerOthers: () => calendarRefusal(404, 'no_calendar_account', 'No calendar is connected').answer,
}

export default [
  calendarRoute(
    `GET ${SHARES}`,
    (request, calendar) => ok({ data: calendar.listShares(request.readQuery(SharingAccount).account_email) }),
    forCalendars,
  ),

  calendarRoute(
    `POST ${SHARES}`,
    (request, calendar) => ok({ data: calendar.shareWith(request.readBody(SharingGrant)) }),
    forCalendars,
  ),

  calendarRoute(
    `PUT ${SHARES}/{id}`,
    (request, calendar) =>
      ok({ data: calendar.changeShare(request.parameters.id, request.readBody(SharingRole)) }),
    forCalendars,
  ),

  calendarRoute(
    `DELETE ${SHARES}/{id}`,
    (request, calendar) => {
      // The share's id comes from the path and its account from the query, as when listing. The
      // call's result is not passed on, so the client gets a plain success.
      calendar.endShare(request.parameters.id, request.readQuery(SharingAccount).account_email)
      return ok()
    },
    forCalendars,
  ),

  calendarRoute(
    `GET ${API}/colleagues/events`,
    (request, calendar) => ok({ data: calendar.listColleagueEvents(request.readQuery(ColleagueWindow)) }),
    forCalendars,
  ),

  calendarRoute(
    `POST ${API}/attendees/free-busy`,
    (request, calendar) => ok({ data: calendar.readFreeBusy(request.readBody(FreeBusyQuestion)) }),
    forCalendars,
  ),
]
