// Summarises a recurrence rule in one line, such as "Every 2 weeks · Monday and Wednesday · 5 times".

import { getDateTimeFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import {
  dayOfMonthForDate,
  matchedPreset,
  type RulePreset,
  WEEKDAY_CHIP_ORDER,
  weekdayCodeForDate,
} from '#shared/calendar/recurrence.ts'
import type {
  RecurrenceFrequency,
  RecurrenceRule,
  WeekdayCode,
  WeekdayIndex,
} from '#shared/types/calendar-event.ts'

export const UNIT_KEYS: Readonly<Record<RecurrenceFrequency, string>> = {
  daily: 'agent.qorcal.recurUnitDay',
  weekly: 'agent.qorcal.recurUnitWeek',
  monthly: 'agent.qorcal.recurUnitMonth',
  yearly: 'agent.qorcal.recurUnitYear',
}

export const INDEX_KEYS: Readonly<Record<WeekdayIndex, string>> = {
  first: 'agent.qorcal.recurIndexFirst',
  second: 'agent.qorcal.recurIndexSecond',
  third: 'agent.qorcal.recurIndexThird',
  fourth: 'agent.qorcal.recurIndexFourth',
  last: 'agent.qorcal.recurIndexLast',
}

export const summarizeRecurrence = (rule: RecurrenceRule | null | undefined, startLocal: string): string => {
  if (!rule) return i18n.global.t('agent.qorcal.recurNone')
  const preset = matchedPreset(rule, startLocal)
  return preset ? describePreset(preset, startLocal) : describeRule(rule).join(' · ')
}

const describePreset = (preset: RulePreset, startLocal: string): string => {
  const { t } = i18n.global
  if (preset === 'daily') return t('agent.qorcal.recurDaily')
  return preset === 'weekly'
    ? t('agent.qorcal.recurWeeklyOn', { weekday: weekdayName(weekdayCodeForDate(startLocal)) })
    : t('agent.qorcal.recurMonthlyOn', { day: dayOfMonthForDate(startLocal) })
}

const describeRule = (rule: RecurrenceRule): readonly string[] => {
  const { t } = i18n.global
  const { frequency, interval, weekdays = [], index, count, until } = rule
  const unit = t(UNIT_KEYS[frequency], interval)
  const parts = [
    interval === 1
      ? t('agent.qorcal.recurSummaryEveryOne', { unit })
      : t('agent.qorcal.recurSummaryEvery', { interval, unit }, interval),
  ]
  const [weekday] = weekdays
  if (frequency === 'weekly' && weekday)
    parts.push(new Intl.ListFormat(uiLocale()).format(weekdays.map(code => weekdayName(code))))
  if (index && weekday && weekdays.length === 1)
    parts.push(
      t('agent.qorcal.recurSummaryOnNth', { index: t(INDEX_KEYS[index]), weekday: weekdayName(weekday) }),
    )
  if (count) parts.push(t('agent.qorcal.recurAfterCount', { count }, count))
  if (until) {
    const format = getDateTimeFormat(uiLocale(), { dateStyle: 'medium', timeZone: 'UTC' })
    parts.push(t('agent.qorcal.recurUntil', { date: format.format(new Date(`${until}T00:00Z`)) }))
  }
  return parts
}

export const weekdayName = (code: WeekdayCode, weekday: 'long' | 'narrow' = 'long'): string => {
  // 7 January 2024 was a Sunday.
  const day = Date.UTC(2024, 0, 7 + WEEKDAY_CHIP_ORDER.indexOf(code))
  return getDateTimeFormat(uiLocale(), { weekday, timeZone: 'UTC' }).format(day)
}
