/*
 * Checks the titles above the calendar against the real translations, first in English for each
 * form of a range, then in languages with other word forms or years.
 */
import { expect, onTestFinished, test } from 'vitest'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { ensureMessages } from '#renderer/core/i18n/messages.ts'
import { monthTitle, rangeTitle } from './range-title.ts'

const { t } = i18n.global

const day = (date: string) => {
  const { year, month, day: dayNum } = Temporal.PlainDate.from(date)
  return { year, month, dayNum }
}

// One case for each branch: same day, same month, other month, other year. The day numbers are
// compared last, when year and month are known to be equal.
test.each([
  ['2026-03-09', '2026-03-09', 'March 9, 2026'],
  ['2026-03-09', '2026-03-15', 'March 9 – 15, 2026'],
  ['2026-03-30', '2026-04-05', 'March 30 – April 5, 2026'],
  ['2026-12-30', '2027-01-05', 'December 30, 2026 – January 5, 2027'],
])('the title of the days from %s to %s does not repeat anything', (first, last, title) => {
  expect(rangeTitle([day(first), day(last)], t)).toBe(title)
})

test.each([
  ['ru-RU', 'январь 2027 г.', '27 декабря 2026 – 2 января 2027'],
  ['pl-PL', 'styczeń 2027', '27 grudnia 2026 – 2 stycznia 2027'],
  // Thailand counts years differently.
  ['th-TH', 'มกราคม 2570', '27 ธันวาคม 2569 – 2 มกราคม 2570'],
] as const)('in %s, the titles of a month and a week follow the language', async (locale, month, week) => {
  // Registered before the language changes, so English returns even if an expectation fails.
  onTestFinished(() => {
    i18n.global.locale.value = 'en-US'
  })
  // The messages must be loaded before the switch, or the title would lack its translation.
  expect(await ensureMessages(locale)).toBe(true)
  i18n.global.locale.value = locale
  expect(monthTitle({ year: 2027, month: 1 })).toBe(month)
  expect(rangeTitle([day('2026-12-27'), day('2027-01-02')], t)).toBe(week)
})
