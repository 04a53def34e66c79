/*
 * Exercises the path from region tags to the locale in which dates are written. The first tests
 * call the pure functions with fixed hints. The last one goes through `useDateFormat`, whose
 * chosen format is shared by every caller and kept in `localStorage`.
 */
import { expect, onTestFinished, test } from 'vitest'
import { ref } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { regionOf, resolveDateLocale, useDateFormat } from './date-locale.ts'

test('a region comes only from a tag that names a country', () => {
  const tags = ['zh-Hant-TW', 'en-us', 'en_GB', 'de-DE-u-co-phonebk', 'es-419', 'de', 'GB', '', null]
  // "en_GB" gives null because `Intl.Locale` rejects the underscore and there is no hyphen to
  // split at. "GB" alone is read as a language.
  expect(tags.map(regionOf)).toEqual(['TW', 'US', null, 'DE', null, null, null, null, null])
})

test('dates follow the first region that the system reports', () => {
  expect(resolveDateLocale('auto', 'ja-JP', ['es-419', 'en-GB', 'en-US'])).toBe('ja-GB')
  expect(resolveDateLocale('auto', 'pt-BR', ['pt'])).toBe('pt-BR')
  // The script is worked out before the region is replaced: "zh-TW" implies Hant, which "zh-US"
  // would lose.
  expect(resolveDateLocale('auto', 'zh-TW', ['en-US'])).toBe('zh-Hant-US')
  expect(resolveDateLocale('auto', 'zh-CN', ['zh-HK'])).toBe('zh-Hans-HK')
  expect(resolveDateLocale('MDY', 'de-DE', ['de-DE'])).toBe('en-US')
})

test('dates use the digits of the UI language, also for a region with different digits', () => {
  const format = (region: string) =>
    new Intl.DateTimeFormat(resolveDateLocale('auto', 'ar-EG', [region]), { day: 'numeric' }).format(
      new Date(2026, 0, 15),
    )
  expect(['ar-EG', 'en-US', 'ar-AE'].map(format)).toEqual(['١٥', '١٥', '١٥'])
})

test('every screen follows a choice at once, and can still show what "auto" would give', () => {
  openPageBridge({ locale: { getSystemRegion: () => 'en-DE' } })
  const [list, settings] = [useDateFormat(ref('en-US')), useDateFormat(ref('fr-FR'))]
  // The choice outlives the test in module state and storage, so it is set back.
  onTestFinished(() => settings.setDateFormat('auto'))
  expect([list.dateLocale.value, settings.dateLocale.value]).toEqual(['en-DE', 'fr-DE'])
  settings.setDateFormat('YMD')
  expect([list.dateLocale.value, list.autoDateLocale.value]).toEqual(['ja-JP', 'en-DE'])

  // Another window has stored its choice.
  localStorage.setItem('vedovud.dateFormat', 'DMY')
  // Browsers send this event only to other windows, so the test has to dispatch it itself.
  dispatchEvent(new StorageEvent('storage', { key: 'vedovud.dateFormat' }))
  expect(list.dateLocale.value).toBe('en-GB')
})
