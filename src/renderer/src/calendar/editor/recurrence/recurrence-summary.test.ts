import { expect, onTestFinished, test } from 'vitest'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { ensureMessages } from '#renderer/core/i18n/messages.ts'
import { summarizeRecurrence } from './recurrence-summary.ts'

test.each([
  ['en-US', ['Every week', 'Every 2 weeks', 'Every 3 weeks', 'Every 10 weeks', 'Every 11 weeks']],
  ['ru-RU', ['Раз в неделю', 'Раз в 2 недели', 'Раз в 3 недели', 'Раз в 10 недель', 'Раз в 11 недель']],
  ['ar-EG', ['كل أسبوع', 'كل أسبوعين', 'كل ٣ أسابيع', 'كل ١٠ أسابيع', 'كل ١١ أسبوعًا']],
] as const)('numbers of weeks use the plural forms of %s', async (locale, expected) => {
  expect(await ensureMessages(locale)).toBe(true)
  i18n.global.locale.value = locale as 'en-US'
  onTestFinished(() => {
    i18n.global.locale.value = 'en-US'
  })
  const summaries = [1, 2, 3, 10, 11].map(interval =>
    summarizeRecurrence({ frequency: 'weekly', interval, weekdays: ['MO', 'WE'] }, '2025-03-11T09:00'),
  )
  expect(summaries.map(summary => summary.split(' · ')[0])).toEqual(expected)
})
