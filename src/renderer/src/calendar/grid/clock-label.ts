import { i18n } from '#renderer/core/i18n/i18n.ts'

/** "9 AM" or "9:30 AM" for an hour of the day, where 9.5 is half past nine. */
export const clockLabel = (hour: number): string => {
  const minutes = Math.round(hour * 60)
  const [hourOfDay, minute] = [Math.floor(minutes / 60) % 24, minutes % 60]
  const n = `${hourOfDay % 12 || 12}${minute ? `:${String(minute).padStart(2, '0')}` : ''}`
  return i18n.global.t(hourOfDay < 12 ? 'calendar.hourAm' : 'calendar.hourPm', { n })
}
