// Converts the times at which a skill runs: between the form of the user and the server's text of five fields.

import type { WireRecord } from '#shared/read-fields.ts'

export type ScheduleTimes = Readonly<{
  frequency: 'daily' | 'weekly'
  /** Such as "07:05". */
  time: string
  /** The day of a weekly run. 0 is Sunday. */
  weekday: number
}>

export const FIRST_TIMES: ScheduleTimes = { frequency: 'daily', time: '09:00', weekday: 1 }

/** Matches "minute hour * * weekday", with a star for every day. The client writes no other form. */
const RULE = /^(\d{1,2})\s+(\d{1,2})\s+\*\s+\*\s+([0-6]|\*)$/

/** Reads the server's text. Null for a schedule that the user cannot choose here. */
export const parseScheduleConfig = ({ value }: WireRecord): ScheduleTimes | null => {
  const [, minute, hour, day] = (typeof value === 'string' && RULE.exec(value.trim())) || []
  if (!minute || !hour || !day || Number(minute) > 59 || Number(hour) > 23) return null
  const time = `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`
  return day === '*' ? { ...FIRST_TIMES, time } : { frequency: 'weekly', time, weekday: Number(day) }
}

export const buildScheduleConfig = ({ frequency, time, weekday }: ScheduleTimes): WireRecord => {
  const [hour, minute] = (time || FIRST_TIMES.time).split(':').map(half => Number(half) || 0)
  const day = frequency === 'weekly' ? weekday : '*'
  return { type: 'cron', value: `${minute ?? 0} ${hour ?? 0} * * ${day}` }
}
