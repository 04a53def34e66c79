/*
 * Manages booking links, their weekly schedules, bookings and hosts, and the user's own part in
 * the links of others. Every route goes through schedulingRoute, which settles the answer for
 * users without booking pages. Routes about co-hosts go through cohostRoute on top of it, which
 * checks access before the handler runs. The handlers then check the input and call the calendar's
 * scheduling, whose results they wrap.
 */
import { z } from 'zod'
import { ok } from '../../answers.ts'
import { calendarRefusal } from '../../calendar/calendar-refusal.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'
import { BookingQuery } from '../../calendar/scheduling/bookings.ts'
import { requireCohostAccess } from '../../calendar/scheduling/cohost-access.ts'
import { LinkChanges, ScheduleChanges } from '../../calendar/scheduling/records.ts'

/**
 * The paths below build on each other, so a change here moves every route of this group.
 */
const API = '/api/ai-calendar/scheduling'
const LINKS = `${API}/event-types` as const
const SCHEDULES = `${API}/schedules` as const
const HOSTS = `${LINKS}/{id}/hosts` as const

/**
 * Shared by the invitation and the later change of a role, so both accept the same two values.
 */
const Role = z.enum(['required', 'optional'])
const OfCalendar = z.object({ calendar_id: z.string().optional() })
const Reason = z.object({ reason: z.string().optional() })
const HostInvitation = z.object({ email: z.string(), role: Role })
/**
 * Without check_availability the value stays undefined and is passed on as such, which leaves the
 * choice to addHost.
 */
const CohostInvitation = z.object({ invited_email: z.string(), check_availability: z.boolean().optional() })
/**
 * The shapes are tried in order, and an object drops the keys it does not know. A body with the
 * role "optional" and check_availability true therefore becomes just the role, and the other value
 * is ignored.
 */
const HostChange = z.union([z.object({ role: Role }), z.object({ check_availability: z.boolean() })])
/**
 * The schedule's id must be present but may be null, so a client has to say explicitly that it
 * names no schedule.
 */
const ScheduleChoice = z.object({
  owner_dorov_id: z.string(),
  availability_schedule_id: z.string().nullable(),
})
const Membership = z.object({
  owner_dorov_id: z.string(),
  event_type_id: z.string(),
  invited_at: z.string(),
})

/** Defines a route of booking links. "Your own mail" has none, and is told so. */
const schedulingRoute: typeof calendarRoute = (endpoint, handle, options) =>
  calendarRoute(endpoint, handle, {
    // This default stands before the spread options, so a route can replace it with an
    // answerOthers of its own.
    answerOthers: () =>
      calendarRefusal(404, 'scheduling_api_unavailable', 'There are no booking pages').answer,
    ...options,
  })

/** Defines a route about co-hosts, whose calendars count too. */
const cohostRoute: typeof calendarRoute = (endpoint, handle, options) =>
  schedulingRoute(
    endpoint,
    (request, calendar, store) => {
      // It has to run first: when it throws, the handler is not called, and neither is the body
      // read nor anything changed.
      requireCohostAccess(store)
      return handle(request, calendar, store)
    },
    options,
  )

/**
 * Links and schedules accept the same shape for creating and for changing, so what is required of
 * a new one is not decided by the routes.
 */
export default [
  schedulingRoute(`GET ${LINKS}`, (_request, { scheduling }) =>
    ok({ data: { event_types: scheduling.listLinks() } }),
  ),
  schedulingRoute(`POST ${LINKS}`, (request, { scheduling }) =>
    ok({ data: scheduling.createLink(request.readBody(LinkChanges)) }),
  ),
  schedulingRoute(`GET ${LINKS}/{id}`, ({ parameters }, { scheduling }) =>
    ok({ data: scheduling.readLink(parameters.id) }),
  ),
  schedulingRoute(`PUT ${LINKS}/{id}`, (request, { scheduling }) =>
    ok({ data: scheduling.changeLink(request.parameters.id, request.readBody(LinkChanges)) }),
  ),
  schedulingRoute(`DELETE ${LINKS}/{id}`, ({ parameters }, { scheduling }) => {
    // Deleting returns no data, unlike cancelling a booking below, whose result is sent to the
    // client.
    scheduling.deleteLink(parameters.id)
    return ok()
  }),

  schedulingRoute(`GET ${SCHEDULES}`, (_request, { scheduling }) =>
    ok({ data: { schedules: scheduling.listSchedules() } }),
  ),
  schedulingRoute(`POST ${SCHEDULES}`, (request, { scheduling }) =>
    ok({ data: scheduling.createSchedule(request.readBody(ScheduleChanges)) }),
  ),
  schedulingRoute(`PUT ${SCHEDULES}/{id}`, (request, { scheduling }) =>
    ok({ data: scheduling.changeSchedule(request.parameters.id, request.readBody(ScheduleChanges)) }),
  ),
  schedulingRoute(`DELETE ${SCHEDULES}/{id}`, ({ parameters }, { scheduling }) => {
    // As with links, the client gets a bare success and has to drop the schedule from its own
    // list.
    scheduling.deleteSchedule(parameters.id)
    return ok()
  }),

  schedulingRoute(`GET ${API}/link-info`, (_request, { scheduling }) =>
    ok({ data: scheduling.readLinkInfo() }),
  ),
  schedulingRoute(`GET ${API}/video-providers`, (request, { scheduling }) =>
    ok({ data: { providers: scheduling.listVideoProviders(request.readQuery(OfCalendar).calendar_id) } }),
  ),
  schedulingRoute(`GET ${API}/bookings`, (request, { scheduling }) =>
    ok({ data: { bookings: scheduling.listBookings(request.readQuery(BookingQuery)) } }),
  ),
  schedulingRoute(`DELETE ${API}/bookings/{id}`, (request, { scheduling }) =>
    ok({ data: scheduling.cancelBooking(request.parameters.id, request.readQuery(Reason).reason) }),
  ),

  schedulingRoute(`POST ${LINKS}/{id}/host-invites`, (request, { scheduling }) => {
    // Here the invited host gets a role. The co-host route below adds a host by address with a
    // choice about availability instead.
    const { email, role } = request.readBody(HostInvitation)
    return ok({ data: scheduling.inviteHost(request.parameters.id, email, role) })
  }),
  cohostRoute(`POST ${HOSTS}`, (request, { scheduling }) => {
    // The names of the request are shortened for addHost: invited_email becomes the address and
    // check_availability becomes check.
    const { invited_email: email, check_availability: check } = request.readBody(CohostInvitation)
    return ok({ data: scheduling.addHost(request.parameters.id, email, { check }) })
  }),
  schedulingRoute(`PUT ${HOSTS}/{host}`, (request, { scheduling }, store) => {
    // One route serves two kinds of change, and only one of them is about co-hosts. That is why it
    // is not a cohostRoute and checks access itself.
    const { id, host } = request.parameters
    const change = request.readBody(HostChange)
    // The union leaves just one of the two keys, so this test tells them apart. A role is changed
    // and answered here, without the check for co-host access.
    if ('role' in change) return ok({ data: scheduling.changeHostRole(id, host, change.role) })
    // From here on the change is about availability, so the check must come before setHostCheck.
    requireCohostAccess(store)
    return ok({ data: scheduling.setHostCheck(id, host, change.check_availability) })
  }),
  schedulingRoute(`DELETE ${HOSTS}/{host}`, ({ parameters }, { scheduling }) =>
    ok({ data: scheduling.removeHost(parameters.id, parameters.host) }),
  ),
  cohostRoute(`POST ${HOSTS}/{host}/resend`, ({ parameters }, { scheduling }) =>
    ok({ data: scheduling.resendInvitation(parameters.id, parameters.host) }),
  ),
  cohostRoute(`GET ${HOSTS}/{host}/invite-link`, ({ parameters, headers }, { scheduling }) => {
    // The key in the link is the one by which the booking pages find the invitation again.
    const key = scheduling.readInvitationKey(parameters.id, parameters.host)
    // The link uses the host name from the request, so it leads back to the address under which
    // the client reached this server.
    return ok({ data: { url: `http://${headers.host}/scheduling/invitations/${key}` } })
  }),
  cohostRoute(`PUT ${HOSTS}/{host}/schedule`, (request, { scheduling }) => {
    const { id, host } = request.parameters
    // A null is passed on unchanged to chooseSchedule and is not treated as missing.
    const { availability_schedule_id: scheduleId } = request.readBody(ScheduleChoice)
    return ok({ data: scheduling.chooseSchedule(id, host, scheduleId) })
  }),
  cohostRoute(`POST ${API}/hosts/lookup`, (request, { scheduling }) =>
    ok({ data: scheduling.lookUpHost(request.readBody(z.object({ address: z.string() })).address) }),
  ),

  schedulingRoute(`GET ${API}/host-invites`, (_request, { scheduling }) =>
    ok({ data: { invites: scheduling.listInvitations() } }),
  ),
  schedulingRoute(`POST ${API}/host-invites/{id}/respond`, (request, { scheduling }) => {
    // Any status besides these three is rejected before the invitation is touched.
    const { status } = request.readBody(z.object({ status: z.enum(['accepted', 'declined', 'revoked']) }))
    return ok({ data: scheduling.answerInvitation(request.parameters.id, status) })
  }),
  cohostRoute(`GET ${API}/cohosting`, (_request, { scheduling }) =>
    ok({ data: { items: scheduling.listCohosting() } }),
  ),
  cohostRoute(`POST ${API}/cohosting/leave`, (request, { scheduling }) => {
    // The membership is named by the owner, the link and the time of the invitation together, and
    // all three are required.
    scheduling.leaveLink(request.readBody(Membership))
    return ok()
  }),
  cohostRoute(`POST ${API}/cohosting/owners/{owner}/share`, ({ parameters }, { scheduling }) =>
    ok({ data: scheduling.shareAgain(parameters.owner) }),
  ),
  cohostRoute(`DELETE ${API}/cohosting/owners/{owner}/share`, ({ parameters }, { scheduling }) =>
    ok({ data: scheduling.stopSharing(parameters.owner) }),
  ),
]
