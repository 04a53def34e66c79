/*
 * Sets up the slots of scheduled sending with the lead and range of snoozing.
 */
import { ScheduleSendSlots } from '#renderer/compose/schedule-slots.ts'
import { SLOT_LEAD_MINUTES, SNOOZE_MAX_DAYS } from '#shared/mail/limits.ts'

export const snoozeSlots = new ScheduleSendSlots({ leadMin: SLOT_LEAD_MINUTES, maxDays: SNOOZE_MAX_DAYS })
