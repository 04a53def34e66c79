import { expect, onTestFinished, test } from 'vitest'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { monthTitle, rangeTitle } from './range-title.ts'
import { buildAddTimezoneRows } from './timezone-rows.ts'

const { t } = i18n.global

const day = (date: string) => {
  const { year, month, day: dayNum } = Temporal.PlainDate.from(date)
  return { year, month, dayNum }
}

test.each([
  ['2026-03-09', '2026-03-09', 'March 9, 2026'],
  ['2026-03-09', '2026-03-15', 'March 9 – 15, 2026'],
  ['2026-03-30', '2026-04-05', 'March 30 – April 5, 2026'],
  ['2026-12-30', '2027-01-05', 'December 30, 2026 – January 5, 2027'],
])('the days from %s to %s are named once', (first, last, title) => {
  expect(rangeTitle([day(first), day(last)], t)).toBe(title)
})

test('the year above a month is the one that dates have in the language', () => {
  onTestFinished(() => {
    i18n.global.locale.value = 'en-US'
  })
  i18n.global.locale.value = 'th-TH'
  // The names of the months are not loaded here.
  expect(monthTitle({ year: 2026, month: 12 }, t)).toBe('December 2569')
  expect(rangeTitle([day('2026-12-27'), day('2027-01-02')], t)).toMatch(/2569.*2570/)
})

test('a zone is found by its city or its id, and those beside the hours are marked', () => {
  const search = (query: string) =>
    buildAddTimezoneRows(['Asia/Tokyo'], query, ({ cityKey }) => t(cityKey)).map(({ id, pinned }) => [
      id,
      pinned,
    ])
  expect(search(' TOK')).toEqual([['Asia/Tokyo', true]])
  expect(search('sao paulo')).toEqual([['America/Sao_Paulo', false]])
  expect(search('são')).toEqual([['America/Sao_Paulo', false]])
  expect(search('nowhere')).toEqual([])
  expect(search(' ').length).toBeGreaterThan(40)
})
