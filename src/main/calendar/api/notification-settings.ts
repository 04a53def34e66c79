// Reads and changes whether the calendar notifies, and how long before an event.

import { REMINDER_MINUTE_OPTIONS } from '#shared/calendar/constants.ts'
import { isRecord } from '#shared/outside-values.ts'
import { recordOf } from '#shared/read-fields.ts'
import type { CalendarNotificationSettings } from '#shared/types/calendar-accounts.ts'
import { CalendarApiError } from './errors.ts'
import { type CalendarApi, readAnswer } from './transport.ts'

/**
 * An undefined field is left as it is, while null for the reminder is a value of its own and is
 * sent.
 */
type Change = Partial<CalendarNotificationSettings>

const PATH = '/api/vu-zodar/settings'
const SECTION = 'calendar_notification_settings'
const USUAL_REMINDER_MINUTES = 15

/**
 * Both methods return what the server reports after the call, read by the same function. An update
 * therefore never echoes its own argument.
 */
export const notificationSettings = ({ transport }: CalendarApi) => ({
  async getNotificationSettings(): Promise<CalendarNotificationSettings> {
    const client = await transport.get('getNotificationSettings', PATH)
    return readSettings(readAnswer(client, 'getNotificationSettings'))
  },

  async updateNotificationSettings(change: Change): Promise<CalendarNotificationSettings> {
    // The change is checked before the request, so an invalid one rejects the promise without
    // reaching the server.
    const body = settingsForWire(change)
    const client = await transport.patch('updateNotificationSettings', `${PATH}/${SECTION}`, { body })
    return readSettings(readAnswer(client, 'updateNotificationSettings'))
  },
})

/**
 * The checks compare with undefined because null, 0 and false are valid choices. Spreading false
 * adds no key, so { defaultReminderMinutes: 0 } becomes { default_reminder_minutes: 0 } without
 * `enabled`.
 */
const settingsForWire = ({ defaultReminderMinutes, enabled }: Change) => {
  if (defaultReminderMinutes !== undefined && !isReminder(defaultReminderMinutes))
    throw new CalendarApiError('Invalid default reminder')
  if (enabled !== undefined && typeof enabled !== 'boolean')
    throw new CalendarApiError('Invalid notification enabled flag')
  if (defaultReminderMinutes === undefined && enabled === undefined)
    throw new CalendarApiError('Calendar settings update is empty')
  return {
    ...(defaultReminderMinutes !== undefined && { default_reminder_minutes: defaultReminderMinutes }),
    ...(enabled !== undefined && { enabled }),
  }
}

/**
 * Serves both directions: a value outside the options is refused when it is sent, but replaced
 * when it is received.
 */
const isReminder = (value: unknown): value is CalendarNotificationSettings['defaultReminderMinutes'] =>
  value === null || REMINDER_MINUTE_OPTIONS.some(minutes => minutes === value)

/** Throws when an older server does not send the settings, because that does not mean "no reminder". */
const readSettings = (envelope: unknown): CalendarNotificationSettings => {
  // The settings stand next to `status` in the answer, not under `data`.
  const section = recordOf(recordOf(envelope).settings)[SECTION]
  if (!isRecord(section)) throw new CalendarApiError(`getNotificationSettings: ${SECTION} missing`)
  // Null stays null, but 45, which is not an option, becomes 15. A missing `enabled` counts as
  // true; only an explicit false turns notifications off.
  const minutes = section.default_reminder_minutes
  return {
    defaultReminderMinutes: isReminder(minutes) ? minutes : USUAL_REMINDER_MINUTES,
    enabled: section.enabled !== false,
  }
}
