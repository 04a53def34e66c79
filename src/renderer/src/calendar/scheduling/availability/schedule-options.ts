// Options for choosing a schedule, each with a line that summarises its hours.

import { getDateTimeFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import type { SchedulingSchedule } from '#shared/types/scheduling.ts'
import { cityFromIana } from '../../time-zones/time-zone-catalog.ts'
import type { SchedulingPickerOption } from '../scheduling-picker-option.ts'
import { scheduleDayKey, toWindowDrafts, WEEK_DAYS, type WeekDay } from './availability-draft.ts'
import { isChecked } from './mailbox-choice.ts'

type DayRun = Readonly<{ first: WeekDay['labelKey']; last: WeekDay['labelKey'] }>

type ScheduleSummary = Readonly<{
  /** Consecutive days. A run never continues from Sunday to Monday. */
  dayRuns: readonly DayRun[]
  /** Undefined unless the hours are the same on every open day. */
  hours: string | undefined
  timezone: string
}>

const EN_DASH = '–'

/** The returned functions use the current language of the UI. */
export const useSchedulePickerOptions = () => ({ scheduleOptionsFor, scheduleDetail, mailboxSummary })

/** With `connectedIds`, the ids of the user's accounts, each line also says which mailboxes count. */
const scheduleOptionsFor = (
  schedules: readonly SchedulingSchedule[],
  connectedIds?: readonly string[],
): readonly SchedulingPickerOption[] => {
  const { t } = i18n.global
  const rows = defaultScheduleFirst(schedules).map((schedule): SchedulingPickerOption => {
    const { id, name, isDefault } = schedule
    const detail = scheduleDetail(schedule)
    const mailboxes = connectedIds && mailboxSummary(schedule, connectedIds)
    return {
      // A link that stores the default schedule's id shows the same row as a link that follows the default.
      ...(isDefault
        ? { value: '', aliases: [id], tags: [t('calendar.scheduling.editor.defaultTag')] }
        : { value: id }),
      name,
      detail: mailboxes ? t('calendar.scheduling.mailboxes.detailJoin', { detail, mailboxes }) : detail,
    }
  })
  const hasDefault = schedules.some(({ isDefault }) => isDefault)
  return hasDefault ? rows : [{ value: '', name: t('calendar.scheduling.useDefaultSchedule') }, ...rows]
}

const defaultScheduleFirst = (schedules: readonly SchedulingSchedule[]): readonly SchedulingSchedule[] =>
  schedules.toSorted((one, other) => Number(other.isDefault) - Number(one.isDefault))

/** A summary such as "Mon–Fri · 9:00–17:00 · Central European Time". */
const scheduleDetail = (schedule: SchedulingSchedule): string => {
  const { t } = i18n.global
  const { dayRuns, hours, timezone } = scheduleSummary(schedule)
  const days =
    dayRuns.map(dayRunLabel).join(t('calendar.scheduling.editor.dayListSeparator')) ||
    t('calendar.scheduling.noDaysEnabled')
  const shown = { days, timezone: zoneName(timezone) }
  return hours
    ? t('calendar.scheduling.editor.scheduleDetail', { ...shown, hours })
    : t('calendar.scheduling.editor.scheduleDetailNoHours', shown)
}

const dayRunLabel = ({ first, last }: DayRun): string => {
  const { t } = i18n.global
  const [from, to] = [first, last].map(day => t(`calendar.scheduling.dayShort.${day}`))
  return from === to || !to ? String(from) : t('calendar.scheduling.editor.dayRange', { from, to })
}

/** Undefined while the events of all mailboxes count as busy time. */
const mailboxSummary = (
  { busyAccountIds }: SchedulingSchedule,
  connectedIds: readonly string[],
): string | undefined => {
  if (!busyAccountIds) return undefined
  const { t } = i18n.global
  const picked = connectedIds.filter(id => isChecked(busyAccountIds, id)).length
  const total = connectedIds.length
  return picked === 0
    ? t('calendar.scheduling.mailboxes.summaryBookingOnly')
    : t('calendar.scheduling.mailboxes.summarySome', { picked, total }, total)
}

const scheduleSummary = (schedule: SchedulingSchedule): ScheduleSummary => {
  const dayRuns: DayRun[] = []
  const hours = new Set<string>()
  let isInRun = false
  for (const day of WEEK_DAYS) {
    const stored = schedule.weeklyHours[scheduleDayKey(schedule, day)]
    const isOpen = stored?.enabled === true && stored.windows.length > 0
    if (isOpen) {
      const last = day.labelKey
      dayRuns.push({ first: (isInRun && dayRuns.pop()?.first) || last, last })
      hours.add(hoursLabel(stored.windows))
    }
    isInRun = isOpen
  }
  const [commonHours] = hours
  return { dayRuns, hours: hours.size === 1 ? commonHours : undefined, timezone: schedule.timezone }
}

const hoursLabel = (windows: SchedulingSchedule['weeklyHours'][string]['windows']): string =>
  toWindowDrafts(windows)
    .map(({ startTime, endTime }) => [startTime, endTime].map(trimLeadingZero).join(EN_DASH))
    .join(', ')

const trimLeadingZero = (time: string): string => time.replace(/^0(?=\d)/, '')

const zoneName = (zone: string): string => {
  try {
    const format = getDateTimeFormat(uiLocale(), { timeZone: zone, timeZoneName: 'longGeneric' })
    const name = format.formatToParts().find(({ type }) => type === 'timeZoneName')?.value
    return name || cityFromIana(zone)
  } catch {
    return cityFromIana(zone)
  }
}
