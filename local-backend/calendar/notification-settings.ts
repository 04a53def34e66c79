/*
 * Defines the shape of the reminder settings and keeps their value, which starts as enabled with
 * 15 minutes.
 */
import { z } from 'zod'
import { REMINDER_MINUTE_OPTIONS } from '#shared/calendar/constants.ts'
import { keptValue } from '../store/kept.ts'

export const CalendarNotifications = z.object({
  default_reminder_minutes: z.literal(REMINDER_MINUTE_OPTIONS).nullable(),
  enabled: z.boolean(),
})

export const calendarNotifications = keptValue<z.infer<typeof CalendarNotifications>>(
  'calendar-notifications',
  { default_reminder_minutes: 15, enabled: true },
)
