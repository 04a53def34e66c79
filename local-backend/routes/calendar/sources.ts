// Subscriptions to calendars outside the mailboxes. "Your own mail" has none, and is refused when it tries to
// add one.

import { ok } from '../../answers.ts'
import { calendarRefusal } from '../../calendar/calendar-refusal.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'
import { Discovery, NewSource, SourceChange, SourceCredentials } from '../../calendar/source-shapes.ts'

const SOURCES = '/api/ai-calendar/sources'
/**
 * Routes for one subscription start with this; its literal type keeps the {id} parameter visible
 * to the type checker.
 */
const ONE_SOURCE = `${SOURCES}/{id}` as const

/**
 * Wraps calendarRoute so that every route here refuses users without subscriptions in the same
 * way, unless its own options say otherwise.
 */
const sourceRoute: typeof calendarRoute = (endpoint, handle, options) =>
  calendarRoute(endpoint, handle, {
    // The options follow this line in the object, so an answerOthers given by a route replaces it.
    answerOthers: () => calendarRefusal(404, 'sources_unavailable', 'Subscriptions are not available').answer,
    ...options,
  })

/**
 * The list is the one route that overrides the refusal. Adding, changing, refreshing and even
 * listing the providers keep the 404.
 */
export default [
  sourceRoute(`GET ${SOURCES}`, (_request, calendar) => ok({ data: { sources: calendar.listSources() } }), {
    // An empty list lets a client show its overview as usual, where the default would make it
    // handle an error.
    answerOthers: () => ok({ data: { sources: [] } }),
  }),

  sourceRoute(`GET ${SOURCES}/providers`, (_request, calendar) =>
    ok({ data: { providers: calendar.listSourceProviders() } }),
  ),

  sourceRoute(`POST ${SOURCES}/discover`, (request, calendar) =>
    ok({ data: calendar.discoverSource(request.readBody(Discovery).input) }),
  ),

  sourceRoute(`POST ${SOURCES}`, (request, calendar) =>
    ok({ data: calendar.connectSource(request.readBody(NewSource)) }),
  ),

  sourceRoute(`PATCH ${ONE_SOURCE}`, (request, calendar) =>
    ok({ data: calendar.updateSource(request.parameters.id, request.readBody(SourceChange)) }),
  ),

  sourceRoute(`POST ${ONE_SOURCE}/credentials`, (request, calendar) =>
    ok({
      data: calendar.replaceSourceCredentials(request.parameters.id, request.readBody(SourceCredentials)),
    }),
  ),

  sourceRoute(`POST ${ONE_SOURCE}/refresh`, (request, calendar) => {
    // The result of the refresh is not sent. A client that wants the new state has to read the
    // list again.
    calendar.refreshSource(request.parameters.id)
    return ok()
  }),

  sourceRoute(`DELETE ${ONE_SOURCE}`, (request, calendar) => {
    // Only the path's id is needed; the credentials and the account play no part in the request.
    calendar.deleteSource(request.parameters.id)
    return ok()
  }),
]
