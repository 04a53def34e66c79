/*
 * Answers a window's calendar requests by handing them to the services that do the work. Cached
 * reads, refreshes and changes of events go through `calendarService`, while requests such as
 * proposals, accounts, settings and attachments go straight to `calendarApi`. Searches are checked
 * before they are passed on, and their results lose the bulky fields on the way back. Connecting
 * an account chooses the scopes and opens a grant page, and the connection status comes from
 * `calendarConnection`, either at once from what is known or after a new probe.
 */
import type { CalendarApiService } from '#main/calendar/api/calendar-api.ts'
import type { CalendarService } from '#main/calendar/calendar-service.ts'
import { CalendarFetchSupersededError, isAbortError } from '#main/calendar/schedule-rules.ts'
import { isValidCalendarSearchParams } from '#shared/calendar/event-search.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'
import type { CalendarEvent, CalendarSearchParams } from '#shared/types/calendar-event.ts'
import { type GrantServices, openGrantPage } from '../../account/grant-page.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerCalendar } from './answer-calendar.ts'
import type { CalendarConnection } from './connection.ts'
import { respondEvent, updateEvent } from './event-changes.ts'

export type CalendarServices = GrantServices &
  Readonly<{
    calendarConnection: CalendarConnection
    calendarApi: CalendarApiService
    calendarService: CalendarService
  }>

/**
 * The keys are the platform names that a window sends. The provider has its own name for the grant
 * page, so 'outlook' is passed on as 'microsoft'. The scopes here apply when the request names
 * none.
 */
const GRANTS = {
  google: { provider: 'google', scopes: 'gmail,calendar' },
  outlook: { provider: 'microsoft', scopes: 'email,calendar' },
} as const

export const calendarHandlers = (services: CalendarServices) => {
  const { calendarApi, calendarConnection, calendarService } = services
  return {
    ...answerCalendar({
      listEventsCached: (_window, span) => calendarService.listCached(span),
      async listEvents(_window, request) {
        try {
          // The `await` keeps a rejection inside this `try`. A promise returned without it would
          // fail after the method has left the block, and an abort would reach the window
          // untranslated.
          return await calendarService.refreshAndCache(request)
        } catch (error) {
          // For the window, it makes no difference whether the replaced fetch had started.
          throw isAbortError(error) ? new CalendarFetchSupersededError() : error
        }
      },
      async searchEventsLocal(_window, search) {
        // The check runs before the cache is read. Because the method is async, an invalid search
        // becomes a rejected promise and not a direct throw.
        const found = await calendarService.searchCached(requireSearch(search))
        return { ...found, events: found.events.map(asSearchResult) }
      },
      async searchEvents(_window, search) {
        const found = await calendarApi.searchEvents(requireSearch(search))
        // The spread keeps whatever else the answer holds beside the events; only `events` is
        // replaced by the shortened copies.
        return { ...found, events: found.events.map(asSearchResult) }
      },
      getEvent: (_window, event) => calendarApi.getEvent(event),

      // The functions called here are the imported ones, which check the request and report the
      // outcome before the window gets its answer. Calling `calendarService` directly would skip
      // both.
      updateEvent: (_window, change) => updateEvent(calendarService, change),
      respondEvent: (_window, response) => respondEvent(calendarService, response),
      proposeNewTime: (_window, proposal) => calendarApi.proposeNewTime(proposal),
      listProposals: (_window, event) => calendarApi.listProposals(event),
      listDeclinedMeetings: (_window, block) => calendarApi.listDeclinedMeetings(block),

      listAccounts: () => calendarApi.listCalendarAccounts(),
      listCalendars: () => calendarApi.listCalendars(),
      listOutlookCategories: (_window, accountEmail) => calendarApi.listOutlookCategories(accountEmail),
      updateCalendarColor: (_window, change) => calendarApi.updateCalendarColor(change),
      getNotificationSettings: () => calendarApi.getNotificationSettings(),
      updateNotificationSettings: (_window, change) => calendarApi.updateNotificationSettings(change),
      uploadAttachment: (_window, file) => calendarApi.uploadAttachment(file),
      deleteAttachment: (_window, attachment) => calendarApi.deleteAttachment(attachment),
    }),

    startConnect: (_window, request) =>
      answer(async () => {
        // The request may be a record or just the platform. For the bare text 'google', `platform`
        // is 'google' and both scope fields are undefined, so the log context says 'legacy' for
        // the missing scopes.
        const { platform, scopes, missingScopes } = isRecord(request)
          ? request
          : { platform: request, scopes: undefined, missingScopes: undefined }
        // The request is unchecked input, so this must come before the lookup in `GRANTS`: any
        // other name would find no entry there. It also narrows the type to the two keys.
        if (platform !== 'google' && platform !== 'outlook')
          throw new Error(`unknown platform:${String(platform)}`)
        const { provider, scopes: usualScopes } = GRANTS[platform]
        await openGrantPage(services, {
          provider,
          scopes: textOf(scopes) || usualScopes,
          logTag: '[Calendar]',
          action: 'startConnect',
          logContext: { platform, missing_scopes: describeMissing(missingScopes) },
        })
      }),
    // Only the exact value `true` forces a probe, which the window then waits for and whose
    // failure it sees. Otherwise it gets the last known status or null at once, and a background
    // probe sends the new status to all windows.
    connectionStatus: (_window, options) =>
      answer(() =>
        options?.force === true ? calendarConnection.readFresh() : calendarConnection.readCached(),
      ),
  } satisfies Partial<HandlersOf<'calendar'>>
}

/** Older callers do not name the scopes. */
const describeMissing = (scopes: unknown): string =>
  Array.isArray(scopes) ? scopes.map(textOf).join('|') || 'none' : 'legacy'

/**
 * Returns the same object with a narrower type, so callers can use it in place of the unchecked
 * value.
 */
const requireSearch = (search: unknown): CalendarSearchParams => {
  if (!isValidCalendarSearchParams(search)) throw new Error('invalid_args')
  return search
}

/**
 * Removes the fields that no list of results shows: a common word finds thousands of events, and sending everything to
 * the page would take seconds.
 */
const asSearchResult = ({ description, attendees, ...event }: CalendarEvent): CalendarEvent => event
