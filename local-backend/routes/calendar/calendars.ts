/*
 * Lists the connected accounts and their calendars, reads Outlook categories and changes a
 * calendar's colour. The three lists that a client needs at the start also have an empty answer
 * for users without a calendar, so these see "nothing connected" instead of an error.
 */
import { z } from 'zod'
import { ok } from '../../answers.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'

const API = '/api/ai-calendar'
/**
 * Google and Outlook share this object in the answer, so it must not be changed.
 */
const NOT_CONNECTED = { connected: false, connection_status: 'not_connected' }

const OfAccount = z.object({ account_email: z.string() })
/**
 * The foreground colour may be missing or null, and both pass. The calendar itself is named by the
 * path, its account by the body.
 */
const Color = z.object({
  account_id: z.string(),
  color: z.string(),
  foreground_color: z.string().nullish(),
})

export default [
  calendarRoute(
    `GET ${API}/connection-status`,
    (_request, calendar) => ok({ data: calendar.readConnections() }),
    { answerOthers: () => ok({ data: { google: NOT_CONNECTED, outlook: NOT_CONNECTED } }) },
  ),

  calendarRoute(
    `GET ${API}/accounts`,
    (_request, calendar) => ok({ data: calendar.listCalendarAccounts() }),
    { answerOthers: () => ok({ data: { accounts: [], sources_connected: false } }) },
  ),

  calendarRoute(
    `GET ${API}/calendars`,
    (_request, calendar) => ok({ data: { calendars: calendar.listCalendars() } }),
    { answerOthers: () => ok({ data: { calendars: [] } }) },
  ),

  calendarRoute(`GET ${API}/outlook-categories`, (request, calendar) => {
    // Categories belong to an account, not to a calendar, so the address is required.
    const { account_email: address } = request.readQuery(OfAccount)
    return ok({ data: { categories: calendar.listOutlookCategories(address) } })
  }),

  calendarRoute(`PUT ${API}/calendars/{id}/color`, (request, calendar) =>
    calendar.recolorCalendar(request.parameters.id, request.readBody(Color)),
  ),
]
