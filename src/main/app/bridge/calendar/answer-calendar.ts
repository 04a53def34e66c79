import { CalendarApiError } from '#main/calendar/api/errors.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { errorNameOf } from '#shared/outside-values.ts'
import { answer } from '../envelope.ts'

/** The log gets no message of a failure: that can name people and meetings. */
export const answerCalendar = <Result>(operation: string, work: () => Promise<Result>) =>
  answer(async () => {
    try {
      return await work()
    } catch (error) {
      const reason = error instanceof CalendarApiError ? error.status : errorNameOf(error)
      getLogger('main').warn(`[Bridge] ${channelOf('calendar', operation)} failed reason:${reason}`)
      throw error
    }
  })
