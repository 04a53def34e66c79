// The user's display settings for the calendar. The device keeps them, also after a sign-out. Setting a field stores
// it.

import { shallowReactive, watch } from 'vue'
import { resolveDateLocale, systemRegions } from '#renderer/core/i18n/date-locale.ts'
import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import { recordOf } from '#shared/outside-values.ts'
import { CHOSEN_ZONE, isZone, systemZone } from '../calendar-zone.ts'
import { DEFAULT_HOURS_VISIBLE, MAX_HOURS_VISIBLE, MIN_HOURS_VISIBLE } from '../grid/geometry.ts'
import { readStoredValue, storeValue } from '../stored-values.ts'

export type CalendarViewMode = 'week' | 'month' | 'agenda'
/** One day, three days or a whole week. */
export type DaysShown = 1 | 3 | 7
/** Sunday or Monday. */
export type WeekStart = 0 | 1
export type TimezoneLayout = 'planner' | 'gutter'
/** Whole hours of the day. The end is later than the start, and at most 24. */
export type WorkHours = Readonly<{ start: number; end: number }>

export type CalendarSettings = {
  viewMode: CalendarViewMode
  daysShown: DaysShown
  weekStart: WeekStart
  hideWeekends: boolean
  /** The time zone in which the calendar shows days and times. */
  referenceTz: string
  /** The computer's time zone when the user was last asked about it, or when it last equalled the reference zone. */
  acknowledgedSystemTz: string
  /** In display order, including the reference zone. */
  pinnedTimezones: readonly string[]
  timezoneLayout: TimezoneLayout
  workHours: WorkHours
  collapseOffHours: boolean
  /** How many hours fit into the visible height of the day grid. */
  hoursVisible: number
}

/**
 * How one setting is stored. `first` applies until the user changes it; `read` returns undefined for a stored value
 * that is not valid.
 */
type Stored<Value> = Readonly<{ name: string; first: Value; read(stored: unknown): Value | undefined }>

const choice = <Value>(name: string, first: Value, others: readonly Value[]): Stored<Value> => ({
  name,
  first,
  read: stored => [first, ...others].find(value => value === stored),
})

const offByDefault = (name: string): Stored<boolean> => ({ name, first: false, read: stored => stored === 1 })

const zone = (name: string): Stored<string> => ({
  name,
  first: systemZone(),
  read: stored => (isZone(stored) ? stored : undefined),
})

const pinnedZones: Stored<readonly string[]> = {
  name: 'pinnedTimezones',
  first: [systemZone()],
  read: stored =>
    Array.isArray(stored) && stored.some(isZone) ? [...new Set(stored.filter(isZone))] : undefined,
}

export const isWorkDay = ({ start, end }: WorkHours): boolean =>
  Number.isInteger(start) && Number.isInteger(end) && 0 <= start && start < end && end <= 24

const weekStart: Stored<WeekStart> = {
  name: 'weekStart',
  /** The usual first day in the system's region. Where weeks begin on Saturday, Sunday comes nearest. */
  get first() {
    const { firstDay } = new Intl.Locale(resolveDateLocale('auto', uiLocale(), systemRegions())).getWeekInfo()
    return firstDay === 1 ? 1 : 0
  },
  read: stored => ([0, 1] as const).find(value => value === stored),
}

const workHours: Stored<WorkHours> = {
  name: 'workHours',
  first: { start: 8, end: 19 },
  read(stored) {
    const { start, end } = recordOf(stored)
    const hours = { start: Number(start), end: Number(end) }
    return isWorkDay(hours) ? hours : undefined
  },
}

export const HOURS_VISIBLE_CHOICES: readonly number[] = Array.from(
  { length: MAX_HOURS_VISIBLE - MIN_HOURS_VISIBLE + 1 },
  (_, index) => MIN_HOURS_VISIBLE + index,
)

const STORED: Readonly<{ [Name in keyof CalendarSettings]: Stored<CalendarSettings[Name]> }> = {
  viewMode: choice<CalendarViewMode>('viewMode', 'week', ['month', 'agenda']),
  daysShown: choice<DaysShown>('daysShown', 7, [1, 3]),
  weekStart,
  hideWeekends: offByDefault('hideWeekends'),
  referenceTz: zone(CHOSEN_ZONE),
  acknowledgedSystemTz: zone('acknowledgedTimezone'),
  pinnedTimezones: pinnedZones,
  timezoneLayout: choice<TimezoneLayout>('timezoneLayout', 'planner', ['gutter']),
  workHours,
  collapseOffHours: offByDefault('collapseOffHours'),
  hoursVisible: choice('hoursVisible', DEFAULT_HOURS_VISIBLE, HOURS_VISIBLE_CHOICES),
}

/** Stores a setting that the user keeps without changing it. Changes are stored automatically. */
export const storeSetting = (settings: CalendarSettings, field: keyof CalendarSettings): void =>
  storeValue(STORED[field].name, settings[field])

/** Reads the stored settings. Called once, while the store is set up. */
export const openSettings = (): CalendarSettings => {
  const fields = Object.entries(STORED)
  const settings = shallowReactive(
    Object.fromEntries(
      fields.map(([field, { name, first, read }]) => [field, read(readStoredValue(name)) ?? first]),
    ),
  ) as CalendarSettings
  for (const field of Object.keys(STORED) as (keyof CalendarSettings)[])
    watch(
      () => settings[field],
      () => storeSetting(settings, field),
      { flush: 'sync' },
    )
  const { pinnedTimezones, acknowledgedSystemTz, referenceTz } = settings
  // Without a chosen zone, the calendar follows the computer; it has just moved from the acknowledged zone to the
  // current one.
  const hasFollowed = !isZone(readStoredValue(CHOSEN_ZONE))
  const followed = hasFollowed ? acknowledgedSystemTz : referenceTz
  settings.pinnedTimezones = pinnedAfterSystemTzUpdate(pinnedTimezones, followed, referenceTz)
  // The next journey starts here, even if the user does not open the calendar before it.
  if (hasFollowed) settings.acknowledgedSystemTz = referenceTz
  return settings
}

/** Returns the pinned zones with `target` in place of `reference`, or added at the end. */
export const pinnedAfterSystemTzUpdate = (
  pinned: readonly string[],
  reference: string,
  target: string,
): readonly string[] => {
  if (pinned.includes(target)) return pinned
  return pinned.includes(reference)
    ? pinned.map(zone => (zone === reference ? target : zone))
    : [...pinned, target]
}
