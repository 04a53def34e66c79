// How the user wants the calendar shown. The device keeps it, also across a sign-out: whoever sets a field has stored it.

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
/** Whole hours of a day; the end is later than the start and at most 24. */
export type WorkHours = Readonly<{ start: number; end: number }>

export type CalendarSettings = {
  viewMode: CalendarViewMode
  daysShown: DaysShown
  weekStart: WeekStart
  hideWeekends: boolean
  /** The zone in which the calendar shows days and times. */
  referenceTz: string
  /** The computer's zone that the user has last been asked about, or that is the reference zone anyway. */
  acknowledgedSystemTz: string
  /** In their order, the reference zone among them. */
  pinnedTimezones: readonly string[]
  timezoneLayout: TimezoneLayout
  workHours: WorkHours
  collapseOffHours: boolean
  /** How many hours the day grid fits into its height. */
  hoursVisible: number
}

/** `read` answers undefined for a stored value that means nothing here. */
type Stored<Value> = Readonly<{ name: string; first: Value; read(stored: unknown): Value | undefined }>

const choice = <Value>(name: string, first: Value, others: readonly Value[]): Stored<Value> => ({
  name,
  first,
  read: stored => [first, ...others].find(value => value === stored),
})

const switchedOff = (name: string): Stored<boolean> => ({ name, first: false, read: stored => stored === 1 })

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
  /** As usual in the region of the system. Where weeks begin on a Saturday, Sunday comes nearest. */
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
  hideWeekends: switchedOff('hideWeekends'),
  referenceTz: zone(CHOSEN_ZONE),
  acknowledgedSystemTz: zone('acknowledgedTimezone'),
  pinnedTimezones: pinnedZones,
  timezoneLayout: choice<TimezoneLayout>('timezoneLayout', 'planner', ['gutter']),
  workHours,
  collapseOffHours: switchedOff('collapseOffHours'),
  hoursVisible: choice('hoursVisible', DEFAULT_HOURS_VISIBLE, HOURS_VISIBLE_CHOICES),
}

/** For a first value that the user wants to keep. Every change is stored by itself. */
export const storeSetting = (settings: CalendarSettings, field: keyof CalendarSettings): void =>
  storeValue(STORED[field].name, settings[field])

/** Called once, while the store is set up. */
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
  // Unless the user has chosen a zone, the calendar has followed the computer here from the acknowledged one.
  const hasFollowed = !isZone(readStoredValue(CHOSEN_ZONE))
  const followed = hasFollowed ? acknowledgedSystemTz : referenceTz
  settings.pinnedTimezones = pinnedAfterSystemTzUpdate(pinnedTimezones, followed, referenceTz)
  // The next journey begins here, also when the user never looks at the calendar before it.
  if (hasFollowed) settings.acknowledgedSystemTz = referenceTz
  return settings
}

/** The new zone takes the place of the one that it follows. */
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
