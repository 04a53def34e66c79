// Subscriptions to calendars outside the mailboxes. "Your own mail" has none.

import { ok } from '../../answers.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'
import { Discovery, NewSource, SourceChange, SourceCredentials } from '../../calendar/source-shapes.ts'

const SOURCES = '/api/ai-calendar/sources'
const ONE_SOURCE = `${SOURCES}/{id}` as const

export default [
  calendarRoute(`GET ${SOURCES}`, (_request, calendar) => ok({ data: { sources: calendar.listSources() } }), {
    answerOthers: () => ok({ data: { sources: [] } }),
  }),

  calendarRoute(`GET ${SOURCES}/providers`, (_request, calendar) =>
    ok({ data: { providers: calendar.listSourceProviders() } }),
  ),

  calendarRoute(`POST ${SOURCES}/discover`, (request, calendar) =>
    ok({ data: calendar.discoverSource(request.readBody(Discovery).input) }),
  ),

  calendarRoute(`POST ${SOURCES}`, (request, calendar) =>
    ok({ data: calendar.connectSource(request.readBody(NewSource)) }),
  ),

  calendarRoute(`PATCH ${ONE_SOURCE}`, (request, calendar) =>
    ok({ data: calendar.updateSource(request.parameters.id, request.readBody(SourceChange)) }),
  ),

  calendarRoute(`POST ${ONE_SOURCE}/credentials`, (request, calendar) =>
    ok({
      data: calendar.replaceSourceCredentials(request.parameters.id, request.readBody(SourceCredentials)),
    }),
  ),

  calendarRoute(`POST ${ONE_SOURCE}/refresh`, (request, calendar) => {
    calendar.refreshSource(request.parameters.id)
    return ok()
  }),

  calendarRoute(`DELETE ${ONE_SOURCE}`, (request, calendar) => {
    calendar.deleteSource(request.parameters.id)
    return ok()
  }),
]
