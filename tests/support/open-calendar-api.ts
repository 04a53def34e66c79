/*
 * Starts a backend, opens a session in its store and builds a calendar client that reaches both
 * through `access`. The client gets the session id from a function, so a test can sign out while
 * the client stays in use.
 */
import { type Answer, json } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/router.ts'
import type { SampleOptions } from '#local-backend/sample/sample-data.ts'
import { sessions } from '#local-backend/sessions.ts'
import { createCalendarApiService } from '#main/calendar/api/calendar-api.ts'
import type { ImapCalendars } from '#main/calendar/api/imap-calendars.ts'
import { startBackend } from './local-backend.ts'

type CalendarApiOptions = SampleOptions & Readonly<{ imapCalendars?: ImapCalendars }>

/** Opens the client of the calendar API for a signed-in user, with its backend. */
export const openCalendarApi = async ({ imapCalendars, ...sample }: CalendarApiOptions = {}) => {
  const backend = await startBackend({ messagesPerMailbox: 1, ...sample })
  let sessionId: string | null = backend.store.of(sessions).open()
  const access = {
    auth: { getSessionId: () => sessionId },
    environment: { getURL: (path: string) => backend.origins.default + path },
  }
  return {
    ...access,
    backend,
    api: createCalendarApiService({ ...access, ...(imapCalendars && { imapCalendars }) }),
    // The session stays open in the backend. Only getSessionId changes, and returns null from the
    // next call on.
    signOut() {
      sessionId = null
    },
    /** Answers the next request to an endpoint, which then changes nothing. */
    answerNext(endpoint: Endpoint, answer: object, status = 200) {
      // An object with a `body` property counts as a finished answer, and `status` is then
      // ignored. Anything else becomes JSON with that status.
      const given: Answer = 'body' in answer ? (answer as Answer) : json(answer, status)
      backend.faults.plan(endpoint, { answer: given })
    },
  }
}
