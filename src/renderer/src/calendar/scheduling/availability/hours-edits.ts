// Edits the hours of weekdays and single days. The drafts are changed in place.

import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { addDays, dayOf } from '../../days.ts'
import {
  type AvailabilityWindow,
  type DateOverrideDraft,
  DEFAULT_WINDOW,
  type WeeklyDayDraft,
} from './availability-draft.ts'

type WithHours = Pick<WeeklyDayDraft, 'windows'>

/** How far ahead a free date is searched. */
const MAX_DAYS_AHEAD = 366

const newWindow = (): AvailabilityWindow => ({ ...DEFAULT_WINDOW })

export const addWindow = ({ windows }: WithHours): void => void windows.push(newWindow())

/** Removes hours. A weekday without hours is switched off; switched on again, it starts with the usual hours. */
export const removeWindow = (day: WeeklyDayDraft, index: number): void => {
  day.windows.splice(index, 1)
  if (day.windows.length > 0) return
  day.enabled = false
  addWindow(day)
}

/** Removes hours from a single day. It stays available: the user can switch it off explicitly. */
export const removeOverrideWindow = (override: DateOverrideDraft, index: number): void => {
  override.windows.splice(index, 1)
  if (override.windows.length === 0) addWindow(override)
}

export const copyDayToAll = (week: readonly WeeklyDayDraft[], { enabled, windows }: WeeklyDayDraft): void => {
  const copied = windows.map(window => ({ ...window }))
  for (const day of week) Object.assign(day, { enabled, windows: copied.map(window => ({ ...window })) })
}

/** Adds the next day, from tomorrow on, that has no hours of its own yet. At first it is unavailable. */
export const addOverride = (overrides: DateOverrideDraft[], now = new Date()): void => {
  const today = dayOf(now, systemTimeZone())
  const taken = new Set(overrides.map(({ date }) => date))
  let days = 1
  while (days < MAX_DAYS_AHEAD && taken.has(addDays(today, days))) days++
  overrides.push({ date: addDays(today, days), available: false, windows: [newWindow()] })
}
