// The schedules of skills. They are only stored: no skill is ever run.

import { z } from 'zod'
import { keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'

export type SkillSchedule = Readonly<{
  slug: string
  config: Readonly<{ type: 'cron'; value: string }>
  /** A time zone of the IANA database. Clients call this field a city. */
  timeZone: string
  emailDelivery: boolean
  deliveryAccount: string | null
  pausedReason: string | null
}>

export const ScheduleRequest = z.object({
  schedule_config: z.object({ type: z.literal('cron'), value: z.string() }),
  time_zone_city: z.string(),
  email_delivery: z.boolean().optional(),
  email_delivery_target: z.string().nullish(),
})

/** Matches "minute hour * * weekday", with a star in place of the weekday for every day. */
const SCHEDULE_RULE = /^([0-5]?\d) ([01]?\d|2[0-3]) \* \* ([0-6]|\*)$/

export const skillSchedules = keptRecords<SkillSchedule>('skill-schedule', () => ({
  'weekly-site-report': {
    slug: 'weekly-site-report',
    config: { type: 'cron', value: '0 8 * * 1' },
    timeZone: 'Europe/London',
    emailDelivery: true,
    deliveryAccount: 'm.ellison@ellison-partner.example',
    pausedReason: null,
  },
  'meeting-notes': {
    slug: 'meeting-notes',
    config: { type: 'cron', value: '30 17 * * 5' },
    timeZone: 'Europe/London',
    emailDelivery: false,
    deliveryAccount: null,
    pausedReason: 'credits_exhausted',
  },
}))

/** Applies a request to the skill's schedule. Undefined for a schedule that is neither daily nor weekly. */
export const readSchedule = (
  store: UserStore,
  slug: string,
  asked: z.infer<typeof ScheduleRequest>,
): SkillSchedule | undefined => {
  if (!SCHEDULE_RULE.test(asked.schedule_config.value) || !isTimeZone(asked.time_zone_city)) return undefined
  const before = store.of(skillSchedules).get(slug)
  return {
    slug,
    config: asked.schedule_config,
    timeZone: asked.time_zone_city,
    emailDelivery: asked.email_delivery ?? before?.emailDelivery ?? false,
    deliveryAccount:
      asked.email_delivery === undefined
        ? (before?.deliveryAccount ?? null)
        : (asked.email_delivery_target ?? null),
    pausedReason: null,
  }
}

const isTimeZone = (name: string): boolean => {
  try {
    Temporal.Now.zonedDateTimeISO(name)
    return true
  } catch {
    return false
  }
}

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

const findNextRun = ({ config, timeZone }: SkillSchedule): string | null => {
  const [, minute, hour, weekday] = SCHEDULE_RULE.exec(config.value) ?? []
  const now = Temporal.Now.zonedDateTimeISO(timeZone)
  const plainTime = { hour: Number(hour), minute: Number(minute) }
  const today = now.toPlainDate().toZonedDateTime({ timeZone, plainTime })
  for (let days = 0; days <= 7; days += 1) {
    const run = today.add({ days })
    const isDay = weekday === '*' || run.dayOfWeek % 7 === Number(weekday)
    if (isDay && Temporal.ZonedDateTime.compare(run, now) > 0) return run.toInstant().toString()
  }
  return null
}
