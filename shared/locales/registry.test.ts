import { expect, test } from 'vitest'
import { localeDir, normalizeLocale, resolveDisplayLocale } from './registry.ts'

test('finds the nearest locale for a setting of the user or the system', () => {
  const cases = {
    'de-DE': ['de-DE', true, true],
    en: ['en-US', true, true],
    'EN-us': ['en-US', false, true],
    'pt-PT': ['pt-BR', false, true],
    'zh-HK': ['zh-CN', false, true],
    de: ['de-DE', false, true],
    'sv-SE': ['en-US', false, false],
    '': ['en-US', false, false],
  }
  for (const [raw, expected] of Object.entries(cases))
    expect(Object.values(resolveDisplayLocale(raw)), raw).toEqual(expected)
  expect(resolveDisplayLocale(null).display).toBe('en-US')
})

test('accepts only exact codes as locales, two of which are written from right to left', () => {
  expect(['pl-PL', 'pl', 'pl-pl', undefined].map(normalizeLocale)).toEqual(['pl-PL', null, null, null])
  expect(['he-IL', 'ar-EG', 'en-US', 'ar'].map(localeDir)).toEqual(['rtl', 'rtl', 'ltr', 'ltr'])
})
