// The size of a file as the UI shows it. Each unit is 1024 of the one before.

import { getNumberFormat, i18n, uiLocale } from './i18n/i18n.ts'

export type ByteUnit = 'b' | 'kb' | 'mb' | 'gb'

type ByteUnitOptions = Readonly<{ locale?: string | undefined; fractionDigits?: number }>

const UNITS: Readonly<Record<ByteUnit, Readonly<{ messageKey: string; fractionDigits: number }>>> = {
  b: { messageKey: 'common.byteSize.b', fractionDigits: 0 },
  kb: { messageKey: 'common.byteSize.kb', fractionDigits: 1 },
  mb: { messageKey: 'common.byteSize.mb', fractionDigits: 1 },
  gb: { messageKey: 'common.byteSize.gb', fractionDigits: 2 },
}

export const formatByteUnit = (
  value: number,
  unit: ByteUnit,
  { locale = uiLocale(), fractionDigits = 0 }: ByteUnitOptions = {},
): string => {
  const size = getNumberFormat(locale, {
    minimumFractionDigits: fractionDigits,
    maximumFractionDigits: fractionDigits,
    // In German "1.023 B" would read like a fraction.
    useGrouping: false,
  }).format(value)
  return i18n.global.t(UNITS[unit].messageKey, { size }, { locale })
}

/** Writes a size as "15.0 KB", and an unknown one as "0 B". */
export const formatBytes = (bytes: number, locale?: string): string => {
  const { value, unit } = scaleBytes(isKnownSize(bytes) ? bytes : 0)
  return formatByteUnit(value, unit, { locale, fractionDigits: UNITS[unit].fractionDigits })
}

/** Writes a size as "15 KB" or "1.5 KB". An unknown one gives an empty text. */
export const formatBytesCompact = (bytes: number, locale?: string): string => {
  if (!isKnownSize(bytes)) return ''
  const { value, unit } = scaleBytes(bytes)
  const rounded = value >= 10 || unit === 'b' ? Math.round(value) : Math.round(value * 10) / 10
  return formatByteUnit(rounded, unit, { locale, fractionDigits: Number.isInteger(rounded) ? 0 : 1 })
}

const isKnownSize = (bytes: number): boolean => Number.isFinite(bytes) && bytes > 0

const scaleBytes = (bytes: number): Readonly<{ value: number; unit: ByteUnit }> => {
  if (bytes < 1024) return { value: bytes, unit: 'b' }
  if (bytes < 1024 ** 2) return { value: bytes / 1024, unit: 'kb' }
  if (bytes < 1024 ** 3) return { value: bytes / 1024 ** 2, unit: 'mb' }
  return { value: bytes / 1024 ** 3, unit: 'gb' }
}
