// The choices for an event's reminder, and their labels.

import type { Translate } from '#renderer/core/i18n/translate.ts'
import type { CalendarEvent, EventReminder } from '#shared/types/calendar-event.ts'

/** "default" for the reminder of the calendar or series, null for none, or the minutes before the event. */
export type ReminderChoice = 'default' | number | null

/**
 * Where the reminder "default" comes from. "unknown": from the series, whose reminder this occurrence does not tell.
 */
export type DefaultFallback =
  | Readonly<{ kind: 'account' | 'unknown' }>
  | Readonly<{ kind: 'series'; choice: Exclude<ReminderChoice, 'default'> }>

const HOUR_MINUTES = 60
const DAY_MINUTES = 1440

export const reminderToChoice = (reminder: EventReminder): ReminderChoice => {
  if (reminder.mode === 'custom') return reminder.minutesBefore
  return reminder.mode === 'none' ? null : 'default'
}

export const reminderChoiceLabel = (
  choice: ReminderChoice,
  t: Translate,
  resolvedDefaultLabel?: string,
): string => {
  if (choice === 'default')
    return resolvedDefaultLabel
      ? t('agent.qorcal.reminder.defaultWith', { label: resolvedDefaultLabel })
      : t('agent.qorcal.reminder.default', {})
  if (choice === null) return t('agent.qorcal.reminder.noReminder', {})
  if (choice === 0) return t('agent.qorcal.reminder.atStartOfEvent', {})
  if (choice === DAY_MINUTES) return t('agent.qorcal.reminder.oneDayBefore', {})
  if (choice % HOUR_MINUTES > 0) return t('agent.qorcal.reminder.minutesBefore', { count: choice })
  const count = choice / HOUR_MINUTES
  return t('agent.qorcal.reminder.hoursBefore', { count }, count)
}

export const occurrenceDefaultFallback = ({
  reminderSource,
  reminder,
  recurring,
}: Pick<CalendarEvent, 'reminderSource' | 'reminder'> &
  Readonly<{ recurring?: boolean }>): DefaultFallback => {
  if (reminderSource === 'series') {
    const choice = reminder ? reminderToChoice(reminder) : 'default'
    return choice === 'default' ? { kind: 'unknown' } : { kind: 'series', choice }
  }
  return { kind: reminderSource === 'event' && recurring ? 'unknown' : 'account' }
}
