/*
 * Serves the events of the calendar: listing, searching, creating, reading, changing, deleting,
 * cancelling and forwarding. Each handler checks its query and body against a shape and hands the
 * result to the calendar, which does the work. Updates differ from the rest in how they report a
 * refusal, and PUT and PATCH share one handler.
 */
import { type Answer, ok, Refusal } from '../../answers.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'
import {
  Cancellation,
  DeleteQuery,
  EventUpdate,
  Forward,
  NewEvent,
  OfPlatform,
  Removal,
  Search,
  UpdateQuery,
  Window,
} from '../../calendar/event-shapes.ts'

const EVENTS = '/api/ai-calendar/events'
/**
 * "as const" keeps the exact text as the type. Without it the type would be string, and the name
 * of the {id} parameter would be lost to the type checker.
 */
const ONE_EVENT = `${EVENTS}/{id}` as const

/** Answers an update. Refusals have HTTP status 200, because clients read the reason only there. */
const answerUpdate = (update: () => object): Answer => {
  // The update runs inside the try, and updateRoute also reads the query and the body in there. A
  // Refusal thrown by any of these steps is therefore answered in the same way.
  try {
    return ok({ data: update() })
  } catch (error) {
    // The refusal's answer is kept except for its status. Other errors are thrown on, so that they
    // do not look like an answered update.
    if (error instanceof Refusal) return { ...error.answer, status: 200 }
    throw error
  }
}

/**
 * Both methods do the same, so a PUT is not a full replacement that differs from a PATCH.
 */
const updateRoute = (method: 'PUT' | 'PATCH') =>
  calendarRoute(`${method} ${ONE_EVENT}`, (request, calendar) =>
    answerUpdate(() =>
      calendar.updateEvent(
        request.parameters.id,
        request.readQuery(UpdateQuery),
        request.readBody(EventUpdate),
      ),
    ),
  )

export default [
  calendarRoute(
    `GET ${EVENTS}`,
    (request, calendar) => ok({ data: calendar.listEvents(request.readQuery(Window)) }),
    { answerOthers: () => ok({ data: { events: [], read_coverage: { complete: true, issues: [] } } }) },
  ),

  calendarRoute(`POST ${EVENTS}/search`, (request, calendar) =>
    ok({ data: calendar.searchEvents(request.readBody(Search)) }),
  ),

  calendarRoute(`POST ${EVENTS}`, (request, calendar) =>
    ok({ data: calendar.createEvent(request.readBody(NewEvent)) }),
  ),

  calendarRoute(`GET ${ONE_EVENT}`, (request, calendar) => {
    const { platform } = request.readQuery(OfPlatform)
    return ok({ data: calendar.readEvent(request.parameters.id, platform) })
  }),

  updateRoute('PUT'),
  updateRoute('PATCH'),

  calendarRoute(`DELETE ${ONE_EVENT}`, (request, calendar) => {
    // A DELETE carries its scope and etag in the query, whereas the removal route below takes them
    // from the body.
    const { platform, delete_scope: scope, etag } = request.readQuery(DeleteQuery)
    calendar.deleteEvent(request.parameters.id, platform, scope, etag)
    return ok()
  }),

  calendarRoute(`POST ${ONE_EVENT}/cancel`, (request, calendar) => {
    const { platform } = request.readQuery(OfPlatform)
    return ok({
      data: calendar.cancelEvent(request.parameters.id, platform, request.readBody(Cancellation)),
    })
  }),

  /** Removes a meeting from the user's calendar without telling the organiser. */
  calendarRoute(`POST ${ONE_EVENT}/remove-from-my-calendar`, (request, calendar) => {
    const { platform } = request.readQuery(OfPlatform)
    const { scope, etag } = request.readBody(Removal)
    // The same call as for DELETE, so a change to deleteEvent affects both routes.
    calendar.deleteEvent(request.parameters.id, platform, scope, etag)
    return ok()
  }),

  calendarRoute(`POST ${ONE_EVENT}/forward`, (request, calendar) => {
    const { platform } = request.readQuery(OfPlatform)
    return ok({ data: calendar.forwardEvent(request.parameters.id, platform, request.readBody(Forward)) })
  }),
]
