// Reads the calendars of other people, as far as the user may see them.

import { filledText, finiteNumber, wireList } from '#shared/read-fields.ts'
import type { ColleagueEventsParams, ColleagueEventsResult } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { parseCalendarEvent } from './event-parser.ts'
import {
  _envelopeData,
  type CalendarApi,
  logCall,
  type ReadOptions,
  readAnswer,
  requestOptions,
} from './transport.ts'

export const colleagues = ({ transport }: CalendarApi) => ({
  /** The server reads the events through one of the user's Outlook accounts. */
  async getColleagueEvents(
    { email, start, end, accountEmail }: ColleagueEventsParams,
    options: ReadOptions = {},
  ): Promise<ColleagueEventsResult> {
    const action = 'getColleagueEvents'
    const query = { email, start, end, account_email: accountEmail || undefined }
    const path = '/api/ai-calendar/colleagues/events'
    const client = await transport.get(action, path, query, requestOptions(options))
    const data = _envelopeData(readAnswer(client, action))
    const events = wireList(data.events).flatMap(row => {
      const event = parseCalendarEvent(row)
      return event ? asColleagueEvent(event, email) : []
    })
    const viewType = data.view_type === 'free_busy' ? 'free_busy' : 'full'
    logCall('info', 'colleague_events', { colleague_count: events.length, view_type: viewType })
    return {
      events,
      colleagueEmail: filledText(data.colleague_email) ?? email,
      viewType,
      totalCount: finiteNumber(data.total_count) ?? events.length,
    }
  },
})

/** Makes an event read-only, whatever the server says about the user's rights: this calendar is somebody else's. */
const asColleagueEvent = (
  { capabilities: _, ...event }: CalendarEvent,
  requestedEmail: string,
): CalendarEvent => ({
  ...event,
  isColleagueEvent: true,
  readOnly: true,
  isOrganizer: false,
  role: 'invitee',
  colleagueEmail: event.colleagueEmail ?? requestedEmail,
})
