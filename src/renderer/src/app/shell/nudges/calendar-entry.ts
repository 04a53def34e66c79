// Opens the calendar from outside: for links and notifications, which come through the main process, and for intents of
// other screens.

import { onScopeDispose } from 'vue'
import { listenToMain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import {
  type CalendarEntryPort,
  parseEventFocus,
  useCalendarEntryPort,
} from '#renderer/core/ports/calendar-entry-port.ts'
import { type ShellIntent, useShellIntents } from '#renderer/core/ports/shell-intents.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { messageOf, textOf } from '#shared/outside-values.ts'
import type { InboxAction } from '#shared/types/window-start.ts'

type Frame = Readonly<{
  isActive: () => boolean
  /** Shows the calendar and tells it what has led there. */
  activate: (openSource: string) => void
}>
type OpenCalendarEvent = Extract<InboxAction, { kind: 'openCalendarEvent' }>

const log = getLogger('CalendarEntry')

export const useCalendarEntrypoints = ({ isActive, activate }: Frame): void => {
  const calendar = useCalendarEntryPort()
  const intents = useShellIntents()
  const user = useUserScope()

  /** Starts a request. Of two requests the later one counts, whichever event is read first. */
  const startRequest = () => user.fenceLatest('wish')

  const takeIntent = ({ kind, payload }: ShellIntent): void => {
    if (kind !== 'calendar.openEvent') return
    startRequest()
    calendar?.requestEventFocus(parseEventFocus(payload))
    if (!isActive()) activate(textOf(payload.openSource))
  }

  const openEvent = async (action: OpenCalendarEvent): Promise<void> => {
    if (!calendar) return
    const isWanted = startRequest()
    const startTimeIso = action.occurredAt || (await readStartTime(calendar, action))
    if (isWanted()) calendar.requestEventFocus({ eventId: action.eventId, startTimeIso })
  }

  const takeHostAction = (action: InboxAction): void => {
    if (action.kind !== 'openBookingSettings' && action.kind !== 'openCalendarEvent') return
    activate('deep_link')
    if (action.kind === 'openCalendarEvent') return void openEvent(action)
    startRequest()
    calendar?.requestBookingSettings(action.tab, action.eventTypeId)
  }

  listenToMain(main => main.inbox?.onAction(takeHostAction))
  onScopeDispose(intents.register('calendar', takeIntent))
}

/** Returns when the event starts, or an empty text if that stays unknown. */
const readStartTime = async (
  calendar: CalendarEntryPort,
  { eventId, calendarProvider: provider }: OpenCalendarEvent,
): Promise<string> => {
  // Only these providers can read an event by its id alone.
  if (provider !== 'google' && provider !== 'outlook' && provider !== 'caldav') return ''
  try {
    return await calendar.readStartTime(eventId, provider)
  } catch (error) {
    log.warn(
      `[CalendarEntry] openCalendarEvent start resolve failed event_id:${eventId} reason:${messageOf(error)}`,
    )
    return ''
  }
}
