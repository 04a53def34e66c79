// The hours of a schedule as its editor shows them: one set for each weekday, and single days with other hours.

import type {
  SchedulingDateOverride,
  SchedulingSchedule,
  SchedulingWindow,
} from '#shared/types/scheduling.ts'
import { isCalendarDay } from '../../days.ts'

/** Times such as "09:00", as the time fields need them. */
export type AvailabilityWindow = { startTime: string; endTime: string }

export type WeeklyDayDraft = {
  /** The server's name for the day, under which a schedule stores its hours. */
  key: string
  /** Key of the day's name in "calendar.scheduling.days". */
  labelKey: WeekDay['labelKey']
  enabled: boolean
  /** A day that is switched off keeps its hours. */
  windows: AvailabilityWindow[]
}

export type DateOverrideDraft = {
  /** A day such as "2027-03-01". */
  date: string
  available: boolean
  windows: AvailabilityWindow[]
}

export const WEEK_DAYS = [
  { key: 'monday', labelKey: 'mon' },
  { key: 'tuesday', labelKey: 'tue' },
  { key: 'wednesday', labelKey: 'wed' },
  { key: 'thursday', labelKey: 'thu' },
  { key: 'friday', labelKey: 'fri' },
  { key: 'saturday', labelKey: 'sat' },
  { key: 'sunday', labelKey: 'sun' },
] as const
export type WeekDay = (typeof WEEK_DAYS)[number]

/** Shared, so it must be copied before use. */
export const DEFAULT_WINDOW: SchedulingWindow = { startTime: '09:00', endTime: '17:00' }

const LEAST_STEP_MINUTES = 5

/** The name under which the schedule stores the day, in whatever letter case. */
export const scheduleDayKey = (schedule: SchedulingSchedule | null | undefined, { key }: WeekDay): string =>
  Object.keys(schedule?.weeklyHours ?? {}).find(stored => stored.toLowerCase() === key) ?? key

/** The minute of the day. "24:00" becomes the last minute, since no time field can show it. */
export const minutesOf = (time: string): number | undefined => {
  const [, hours, minutes] = /^(\d{1,2}):([0-5]\d)(?::[0-5]\d(?:\.\d+)?)?$/.exec(time.trim()) ?? []
  const minuteOfDay = Number(hours) * 60 + Number(minutes)
  if (minuteOfDay === 24 * 60) return minuteOfDay - 1
  return minuteOfDay < 24 * 60 ? minuteOfDay : undefined
}

/** Normalises "9:00" and "09:00:00" to "09:00". Any other text stays as it is. */
const clockTime = (time: string): string => {
  const minuteOfDay = minutesOf(time)
  if (minuteOfDay === undefined) return time
  return [Math.floor(minuteOfDay / 60), minuteOfDay % 60].map(part => String(part).padStart(2, '0')).join(':')
}

export const toWindowDrafts = (windows: readonly SchedulingWindow[] = []): AvailabilityWindow[] =>
  windows.map(({ startTime, endTime }) => ({ startTime: clockTime(startTime), endTime: clockTime(endTime) }))

const windowsOrDefault = (windows: readonly SchedulingWindow[] | undefined): AvailabilityWindow[] =>
  toWindowDrafts(windows?.length ? windows : [DEFAULT_WINDOW])

export const toWeeklyDraft = (schedule?: SchedulingSchedule | null): WeeklyDayDraft[] =>
  WEEK_DAYS.map(day => {
    const key = scheduleDayKey(schedule, day)
    const stored = schedule?.weeklyHours[key]
    return {
      key,
      labelKey: day.labelKey,
      enabled: stored?.enabled === true,
      windows: windowsOrDefault(stored?.windows),
    }
  })

/**
 * Leaves out unreadable times: a day that is switched off may contain them, and the server would refuse the whole
 * week.
 */
export const fromWeeklyDraft = (week: readonly WeeklyDayDraft[]): SchedulingSchedule['weeklyHours'] =>
  Object.fromEntries(
    week.map(({ key, enabled, windows }) => [
      key,
      { enabled, windows: windows.filter(window => Number.isFinite(lengthOf(window))).map(copyOf) },
    ]),
  )

const copyOf = (window: AvailabilityWindow): AvailabilityWindow => ({ ...window })

export const isWeeklyDraftValid = (week: readonly WeeklyDayDraft[]): boolean =>
  week.every(({ enabled, windows }) => !enabled || areHours(windows))

/** Whether there is at least one window, and each ends after it starts. */
const areHours = (windows: readonly AvailabilityWindow[]): boolean =>
  windows.length > 0 && windows.every(window => lengthOf(window) > 0)

/** The length in minutes. `NaN` when a time cannot be read. */
const lengthOf = ({ startTime, endTime }: AvailabilityWindow): number =>
  (minutesOf(endTime) ?? Number.NaN) - (minutesOf(startTime) ?? Number.NaN)

export const toOverrideDrafts = (schedule?: SchedulingSchedule | null): DateOverrideDraft[] =>
  (schedule?.dateOverrides ?? []).map(({ date, available, windows }) => ({
    date,
    available: available && windows.length > 0,
    windows: windowsOrDefault(windows),
  }))

/** Sorted by date. If a date occurs twice, the later entry wins. */
export const fromOverrideDrafts = (drafts: readonly DateOverrideDraft[]): SchedulingDateOverride[] => {
  const byDate = new Map(drafts.filter(({ date }) => isCalendarDay(date)).map(draft => [draft.date, draft]))
  return [...byDate.values()]
    .map(({ date, available, windows }) => ({
      date,
      available,
      windows: available ? windows.map(copyOf) : [],
    }))
    .sort((one, other) => (one.date < other.date ? -1 : 1))
}

export const areOverrideDraftsValid = (drafts: readonly DateOverrideDraft[]): boolean =>
  new Set(drafts.map(({ date }) => date)).size === drafts.length &&
  drafts.every(({ date, available, windows }) => isCalendarDay(date) && (!available || areHours(windows)))

type Meeting = Readonly<{
  durationMinutes: number
  startTimeIncrementMinutes: number
  bufferBeforeMinutes?: number
  bufferAfterMinutes?: number
}>

/** Estimates at how many times of a week a meeting could start. */
export const weeklySlotEstimate = (week: readonly WeeklyDayDraft[], meeting: Meeting): number => {
  const { durationMinutes, bufferBeforeMinutes = 0, bufferAfterMinutes = 0 } = meeting
  const span = durationMinutes + bufferBeforeMinutes + bufferAfterMinutes
  const step = Math.max(LEAST_STEP_MINUTES, meeting.startTimeIncrementMinutes || 0)
  if (!(span > 0)) return 0
  return week
    .flatMap(({ enabled, windows }) => (enabled ? windows.map(lengthOf) : []))
    .filter(length => length >= span)
    .reduce((sum, length) => sum + Math.floor((length - span) / step) + 1, 0)
}
