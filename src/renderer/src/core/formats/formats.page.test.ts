/*
 * Checks the texts and kinds that a user sees for files, mail times and translation languages. The
 * tables hold inputs with their expected results, chosen where two rules compete or an input fits
 * none. Mail times are compared with a fixed `now`, so the day of the run doesn't matter.
 */
import { expect, it } from 'vitest'
import { getAttachmentIconName } from './attachment-icon.ts'
import { formatMailFullTime, formatMailRowTime } from './mail-time.ts'
import { getPreviewFileType } from './preview-kind.ts'
import {
  resolveDefaultTranslateLanguage,
  TRANSLATE_LANGUAGES,
  translateLanguageLabel,
} from './translate-languages.ts'

// Type and extension can disagree: `scan.pdf` sent as `image/png` is an image, since that rule
// comes before the one for PDF.
it.each([
  ['REPORT.PDF', undefined, 'pdf', 'fileText'],
  ['scan.pdf', 'image/png', 'image', 'fileText'],
  ['book.v2.xlsm', 'application/octet-stream', 'xlsx', 'fileSheet'],
  ['data.json', 'text/plain', 'json', 'fileCode'],
  ['run', 'text/x-python', 'code', 'fileText'],
  ['setup.ini', undefined, 'text', 'file'],
  ['page', 'TEXT/HTML', 'unknown', 'fileCode'],
  ['png', undefined, 'unknown', 'file'],
  ['a.constructor', 'constructor', 'unknown', 'file'],
])('shows %s of type %s as %s with the icon %s', (name, mimeType, kind, icon) => {
  expect([getPreviewFileType({ name, mimeType }), getAttachmentIconName(name, mimeType)]).toEqual([
    kind,
    icon,
  ])
})

/**
 * Months count from 0, so 2 is March. The texts below name no zone and are read as local time too.
 */
const now = new Date(2026, 2, 15, 18, 0)

// The calendar day counts, not the hours: 23:59 of the day before is 18 hours back and already
// gives a date.
it.each([
  ['2026-03-15T00:05', 'en-US', now, '00:05'],
  ['2026-03-14T23:59', 'en-US', now, 'Mar 14'],
  ['2025-03-15T09:05', 'en-US', { now }, 'Mar 15, 2025'],
  ['2026-02-15T09:05', 'de-DE', { now, numericMonth: true }, '15.02.'],
  ['soon', 'en-US', now, ''],
  [null, 'en-US', now, ''],
])('writes %s for the list of mails in %s', (iso, locale, options, text) => {
  expect(formatMailRowTime(iso, locale, options)).toBe(text)
})

it('writes the full time with a 24-hour clock, and all digits in one script', () => {
  expect(formatMailFullTime('2026-03-15T21:05', 'en-US')).toBe('Sun, Mar 15, 2026 21:05')
  // `\P{Nd}` refuses digits of every script, so a stray Latin digit fails.
  expect(formatMailFullTime('2026-03-15T21:05', 'ar-EG')).toMatch(/^\P{Nd}*١٥\P{Nd}+٢٠٢٦ ٢١:٠٥$/u)
  expect(formatMailFullTime('', 'en-US')).toBe('')
})

it.each([
  ['zh-TW', 'Traditional Chinese'],
  ['ZH-HK', 'Simplified Chinese'],
  ['sv-SE', 'English'],
])('translates for a reader of %s into %s', (locale, name) => {
  expect(resolveDefaultTranslateLanguage(locale)).toEqual(
    TRANSLATE_LANGUAGES.find(language => language.name === name),
  )
})

it('names the languages of a translation in that of the UI', () => {
  const labelsIn = (locale: string) => TRANSLATE_LANGUAGES.map(each => translateLanguageLabel(each, locale))
  // Holds because `pt-BR` is named by `pt` alone, as "Portuguese".
  expect(labelsIn('en-US')).toEqual(TRANSLATE_LANGUAGES.map(({ name }) => name))
  expect(labelsIn('de-DE').slice(0, 3)).toEqual([
    'Englisch',
    'Chinesisch (vereinfacht)',
    'Chinesisch (traditionell)',
  ])
})
