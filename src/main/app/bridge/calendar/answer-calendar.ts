/*
 * Wraps each calendar operation so that its failure is logged under its channel name and still
 * reaches the page. The work runs inside answer, and errors are thrown on after logging, so that
 * answer shapes the reply.
 */
import { CalendarApiError } from '#main/calendar/api/errors.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { errorNameOf } from '#shared/outside-values.ts'
import { answer } from '../envelope.ts'
import { type KnownWorks, makeHandlers, type WorksOf } from '../make-handlers.ts'

/** Creates handlers that log their failures without the message, which can name people and meetings. */
export const answerCalendar = <Works extends WorksOf<'calendar'>>(works: KnownWorks<'calendar', Works>) =>
  makeHandlers<'calendar', Works>(works, (operation, work) =>
    answer(async () => {
      try {
        // Awaited here, since a returned promise would reject outside this try.
        return await work()
      } catch (error) {
        // Calendar errors are logged by their status, others by their name.
        const reason = error instanceof CalendarApiError ? error.status : errorNameOf(error)
        getLogger('main').warn(`[Bridge] ${channelOf('calendar', operation)} failed`, { reason })
        throw error
      }
    }),
  )
