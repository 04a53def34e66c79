import { useEventListener, useIntervalFn } from '@vueuse/core'
import { customRef } from 'vue'

const ZONE_CHECK_MS = 10_000

const dateFormats = new Map<string, Intl.DateTimeFormat>()
const numberFormats = new Map<string, Intl.NumberFormat>()

const getOrCreateFormat = <Format>(
  formats: Map<string, Format>,
  args: readonly [string, object],
  create: () => Format,
): Format => {
  const key = JSON.stringify(args)
  const format = formats.get(key) ?? create()
  formats.set(key, format)
  return format
}

/** The computer's time zone. Whatever shows a time is drawn again when `followComputerZone` notices another one. */
const computerZone = customRef<string>((track, trigger) => ({
  get() {
    track()
    return Temporal.Now.timeZoneId()
  },
  set: trigger,
}))

/** Watches the computer's time zone as long as the window exists. No event tells that it has changed. */
export const followComputerZone = (): void => {
  let shownZone = Temporal.Now.timeZoneId()
  const check = () => {
    const zone = Temporal.Now.timeZoneId()
    if (zone === shownZone) return
    shownZone = zone
    computerZone.value = zone
  }
  useIntervalFn(check, ZONE_CHECK_MS)
  useEventListener('focus', check)
}

/**
 * Returns the same formatter for equal arguments: making one takes far longer than using it. A formatter keeps its
 * zone, so another zone needs new ones.
 */
export const getDateTimeFormat = (
  locale: string,
  options: Intl.DateTimeFormatOptions = {},
): Intl.DateTimeFormat => {
  const zoned = { ...options, timeZone: options.timeZone ?? computerZone.value }
  return getOrCreateFormat(dateFormats, [locale, zoned], () => new Intl.DateTimeFormat(locale, zoned))
}

export const getNumberFormat = (locale: string, options: Intl.NumberFormatOptions = {}): Intl.NumberFormat =>
  getOrCreateFormat(numberFormats, [locale, options], () => new Intl.NumberFormat(locale, options))
