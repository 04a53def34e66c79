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

/** Whatever shows a time in it is drawn anew after `followComputerZone` has noticed another one. */
const computerZone = customRef<string>((track, trigger) => ({
  get() {
    track()
    return Temporal.Now.timeZoneId()
  },
  set: trigger,
}))

/** As long as the window is there: no event tells that the computer has travelled. */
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
 * Made once for equal arguments: making one takes far longer than using it. It keeps its zone for ever, so a computer
 * that travels needs new ones.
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
