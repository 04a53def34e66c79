/*
 * Asks the server which calendar event belongs to a mail message, and turns the loosely typed
 * answer into either a complete event or a reason why there is none.
 */
import { wireTime } from '#main/foundation/absolute-time.ts'
import { filledText, wireText } from '#shared/read-fields.ts'
import type { CalendarEventResolution } from '#shared/types/agent-home.ts'
import type { HomeContext } from './home-context.ts'

export const invitationOperations = ({ requests }: Pick<HomeContext, 'requests'>) => ({
  /** Finds the event that a message invites to in the user's calendar. */
  async resolveCalendarEvent(
    accountEmail: string,
    messageId: string,
    threadId?: string,
  ): Promise<CalendarEventResolution> {
    // An empty or missing threadId spreads to nothing, so the key is left out of the body instead
    // of being sent empty.
    const answer = await requests.post('/api/vu-zodar/emails/resolve-calendar-event', {
      email: accountEmail,
      account_email: accountEmail,
      message_id: messageId,
      ...(threadId && { thread_id: threadId }),
    })
    const eventId = filledText(answer.event_id)
    // Both conditions must hold: { found: true, event_id: '' } gives found: false. After this line
    // eventId is a filled text, and only less important fields need defaults.
    if (answer.found !== true || !eventId) return { found: false, reason: wireText(answer.reason) }
    return {
      found: true,
      reason: '',
      eventId,
      provider: wireText(answer.provider),
      account: filledText(answer.account) ?? accountEmail,
      summary: wireText(answer.summary),
      startTime: wireTime(answer.start_time) ?? '',
      endTime: wireTime(answer.end_time) ?? '',
    }
  },
})
