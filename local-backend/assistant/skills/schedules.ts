// When skills run by the clock. Nothing does run: only the times are kept.

import { keptRecords } from '../../store/kept.ts'

export type SkillSchedule = Readonly<{
  slug: string
  config: Readonly<{ type: 'cron'; value: string }>
  /** Of the IANA database, although clients call it a city. */
  timeZone: string
  emailDelivery: boolean
  deliveryAccount: string | null
  /**
   * `null` means that the schedule is active. With any text here it is paused and has no next run.
   */
  pausedReason: string | null
}>

/** "minute hour * * weekday", or a star for every day. */
export const SCHEDULE_RULE = /^([0-5]?\d) ([01]?\d|2[0-3]) \* \* ([0-6]|\*)$/

export const skillSchedules = keptRecords<SkillSchedule>('skill-schedule', () => ({
  'meeting-notes': {
    slug: 'meeting-notes',
    config: { type: 'cron', value: '30 17 * * 5' },
    timeZone: 'Europe/London',
    emailDelivery: false,
    deliveryAccount: null,
    pausedReason: 'credits_exhausted',
  },
}))

export const describeSchedule = (schedule: SkillSchedule) => ({
  action_id: `run-${schedule.slug}`,
  is_active: schedule.pausedReason === null,
  paused_reason: schedule.pausedReason,
  next_run_at: schedule.pausedReason === null ? findNextRun(schedule) : null,
  schedule_config: schedule.config,
  time_zone: schedule.timeZone,
  time_zone_city: schedule.timeZone,
  email_delivery: schedule.emailDelivery,
  email_delivery_target: schedule.deliveryAccount,
})

/**
 * Expects a value that matches `SCHEDULE_RULE`, whose groups become the minute, the hour and the
 * weekday.
 */
const findNextRun = ({ config, timeZone }: SkillSchedule): string | null => {
  const [, minute, hour, weekday] = SCHEDULE_RULE.exec(config.value) ?? []
  const now = Temporal.Now.zonedDateTimeISO(timeZone)
  const plainTime = { hour: Number(hour), minute: Number(minute) }
  const today = now.toPlainDate().toZonedDateTime({ timeZone, plainTime })
  // Day 7 is needed: on a Friday at 18:00, the run of "30 17 * * 5" has passed for today, and the
  // next one is a full week away.
  for (let days = 0; days <= 7; days += 1) {
    // Adding days to a zoned time keeps the clock time when the clocks change.
    const run = today.add({ days })
    // Temporal counts Sunday as 7 and the rule as 0; the remainder turns 7 into 0 and leaves the
    // other days alone.
    const isDay = weekday === '*' || run.dayOfWeek % 7 === Number(weekday)
    if (isDay && Temporal.ZonedDateTime.compare(run, now) > 0) return run.toInstant().toString()
  }
  return null
}
