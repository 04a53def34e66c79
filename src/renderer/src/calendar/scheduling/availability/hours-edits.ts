// What the user does with the hours of a week and with single days. The drafts are changed in place.

import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { addDays, dayOf } from '../../days.ts'
import {
  type AvailabilityWindow,
  type DateOverrideDraft,
  DEFAULT_WINDOW,
  type WeeklyDayDraft,
} from './availability-draft.ts'

type WithHours = Pick<WeeklyDayDraft, 'windows'>

/** New days are looked for no further ahead. */
const MAX_DAYS_AHEAD = 366

const newWindow = (): AvailabilityWindow => ({ ...DEFAULT_WINDOW })

export const addWindow = ({ windows }: WithHours): void => void windows.push(newWindow())

/** Without hours a day of the week is closed. Open again, it starts with the usual ones. */
export const removeWindow = (day: WeeklyDayDraft, index: number): void => {
  day.windows.splice(index, 1)
  if (day.windows.length > 0) return
  day.enabled = false
  addWindow(day)
}

/** A single day stays open: whoever wants it closed says so. */
export const removeOverrideWindow = (override: DateOverrideDraft, index: number): void => {
  override.windows.splice(index, 1)
  if (override.windows.length === 0) addWindow(override)
}

export const copyDayToAll = (week: readonly WeeklyDayDraft[], { enabled, windows }: WeeklyDayDraft): void => {
  const copied = windows.map(window => ({ ...window }))
  for (const day of week) Object.assign(day, { enabled, windows: copied.map(window => ({ ...window })) })
}

/** The next day from tomorrow on that has no hours of its own yet, at first closed. */
export const addOverride = (overrides: DateOverrideDraft[], now = new Date()): void => {
  const today = dayOf(now, systemTimeZone())
  const taken = new Set(overrides.map(({ date }) => date))
  let days = 1
  while (days < MAX_DAYS_AHEAD && taken.has(addDays(today, days))) days++
  overrides.push({ date: addDays(today, days), available: false, windows: [newWindow()] })
}
