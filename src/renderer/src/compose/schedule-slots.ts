// The times for which a message can be scheduled or snoozed, on the local wall clock.

import { SCHEDULE_MAX_DAYS, SLOT_LEAD_MINUTES } from '#shared/mail/limits.ts'

type SlotRules = Readonly<{ stepMin?: number; leadMin?: number; maxDays?: number }>

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
const HOURS_OF_DAY = Array.from({ length: 24 }, (_, hour) => hour)

export class ScheduleSendSlots {
  readonly stepMin: number
  readonly leadMin: number
  readonly maxDays: number

  constructor({ stepMin = 5, leadMin = SLOT_LEAD_MINUTES, maxDays = SCHEDULE_MAX_DAYS }: SlotRules = {}) {
    this.stepMin = stepMin
    this.leadMin = leadMin
    this.maxDays = maxDays
  }

  ceilToStep(time: Date): Date {
    return this.#stepAfter(new Date(time.getTime() - 1))
  }

  /** The first slot. It is strictly later than now and the lead time. */
  earliest(now: Date): Date {
    return this.#stepAfter(new Date(now.getTime() + this.leadMin * MINUTE_MS))
  }

  latest(now: Date): Date {
    return this.#floorToStep(new Date(now.getTime() + this.maxDays * DAY_MS))
  }

  isSelectable(time: Date, now: Date): boolean {
    const isOnStep = this.#floorToStep(time).getTime() === time.getTime()
    return isOnStep && time >= this.earliest(now) && time <= this.latest(now)
  }

  defaultSlot(now: Date): Date {
    return this.earliest(now)
  }

  /** The start of each day that has a slot. */
  dates(now: Date): readonly Date[] {
    const first = this.earliest(now)
    return Array.from(
      { length: countCalendarDays(first, this.latest(now)) + 1 },
      (_, offset) => new Date(first.getFullYear(), first.getMonth(), first.getDate() + offset),
    )
  }

  hours(day: Date, now: Date): readonly number[] {
    return HOURS_OF_DAY.filter(hour => this.#steps().some(minute => this.#findSlot(day, hour, minute, now)))
  }

  minutes(day: Date, hour: number, now: Date): readonly number[] {
    return this.#steps().filter(minute => this.#findSlot(day, hour, minute, now))
  }

  /** The slot that a position of the picker's wheels stands for, or the nearest one. */
  reconcile(day: Date, hour: number, minute: number, now: Date): Date {
    const step = minute - (minute % this.stepMin)
    const wanted =
      this.#findSlot(day, hour, step, now) ??
      new Date(day.getFullYear(), day.getMonth(), day.getDate(), hour, step)
    const notTooSoon = Math.max(wanted.getTime(), this.earliest(now).getTime())
    return new Date(Math.min(notTooSoon, this.latest(now).getTime()))
  }

  /** How far away a time is, always in English. */
  relativeLabel(target: Date, now: Date): string {
    if (target <= now) return 'now'
    const minutes = Math.round((target.getTime() - now.getTime()) / MINUTE_MS)
    if (minutes < 60) return `in ${countOf(minutes, 'minute')}`
    const [hours, days] = [Math.round(minutes / 60), countCalendarDays(now, target)]
    if (hours < 24 || days === 0) return `in about ${countOf(hours, 'hour')}`
    if (days === 1) return 'tomorrow'
    if (days < 7) return `in ${days} days`
    if (days < 60) return `in about ${countOf(Math.round(days / 7), 'week')}`
    return `in about ${countOf(Math.round(days / 30), 'month')}`
  }

  #steps(): readonly number[] {
    return Array.from({ length: Math.ceil(60 / this.stepMin) }, (_, index) => index * this.stepMin)
  }

  /** Goes by elapsed time: the setters of a date would jump back out of an hour that a clock change repeats. */
  #floorToStep(time: Date): Date {
    const minutesPast = time.getMinutes() % this.stepMin
    return new Date(
      time.getTime() - minutesPast * MINUTE_MS - time.getSeconds() * 1000 - time.getMilliseconds(),
    )
  }

  #stepAfter(time: Date): Date {
    return new Date(this.#floorToStep(time).getTime() + this.stepMin * MINUTE_MS)
  }

  #findSlot(day: Date, hour: number, minute: number, now: Date): Date | undefined {
    return listInstants(day, hour, minute).find(time => this.isSelectable(time, now))
  }
}

export const scheduleSendSlots = new ScheduleSendSlots()

const toPlainDate = (time: Date) =>
  new Temporal.PlainDate(time.getFullYear(), time.getMonth() + 1, time.getDate())

const countCalendarDays = (from: Date, to: Date): number => toPlainDate(from).until(toPlainDate(to)).days

/**
 * The instants at which the clock shows this time: none in an hour that a clock change skips, two in one that it
 * repeats.
 */
const listInstants = (day: Date, hour: number, minute: number): readonly Date[] => {
  const wallClock = toPlainDate(day).toPlainDateTime({ hour, minute })
  return (['earlier', 'later'] as const)
    .map(disambiguation => wallClock.toZonedDateTime(Temporal.Now.timeZoneId(), { disambiguation }))
    .filter(zoned => zoned.toPlainDateTime().equals(wallClock))
    .map(zoned => new Date(zoned.epochMilliseconds))
}

const countOf = (count: number, unit: string): string => `${count} ${unit}${count === 1 ? '' : 's'}`
