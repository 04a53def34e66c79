/*
 * Lets the user answer an invitation, propose another time, and read the proposals and declined
 * meetings of an event. The handlers only check the input and pass it on with the event's id.
 */
import { ok } from '../../answers.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'
import { OfPlatform, Proposal, Rsvp } from '../../calendar/event-shapes.ts'

const ONE_EVENT = '/api/ai-calendar/events/{id}'

/**
 * Listing proposals needs the event's id alone. The other three routes also require the platform
 * in the query and reject a request without it.
 */
export default [
  calendarRoute(`POST ${ONE_EVENT}/rsvp`, (request, calendar) => {
    const { platform } = request.readQuery(OfPlatform)
    return ok({ data: calendar.respondEvent(request.parameters.id, platform, request.readBody(Rsvp)) })
  }),

  calendarRoute(`POST ${ONE_EVENT}/propose-new-time`, (request, calendar) => {
    const { platform } = request.readQuery(OfPlatform)
    return ok({ data: calendar.proposeNewTime(request.parameters.id, platform, request.readBody(Proposal)) })
  }),

  calendarRoute(`GET ${ONE_EVENT}/proposals`, (request, calendar) =>
    ok({ data: { proposals: calendar.listProposals(request.parameters.id) } }),
  ),

  calendarRoute(`GET ${ONE_EVENT}/declined-meetings`, (request, calendar) => {
    const { platform } = request.readQuery(OfPlatform)
    return ok({ data: calendar.listDeclinedMeetings(request.parameters.id, platform) })
  }),
]
