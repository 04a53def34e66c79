/*
 * Checks how zone names are renamed, labelled with their offset and read from free text. Unknown
 * zones keep their name when renamed, but give an empty text in the other two cases.
 */
import { expect, test } from 'vitest'
import { canonicalTimeZoneId, normalizeTimeZoneId, timeZoneOffsetLabel } from './time-zone-ids.ts'

test('a renamed zone gets its new name', () => {
  // The repeated name takes its second answer from the cache, which must equal the first.
  const ids = ['Asia/Calcutta', 'Asia/Calcutta', 'Europe/Kiev', 'Europe/Paris', 'Mars/Olympus']
  expect(ids.map(canonicalTimeZoneId)).toEqual([
    'Asia/Kolkata',
    'Asia/Kolkata',
    'Europe/Kyiv',
    'Europe/Paris',
    'Mars/Olympus',
  ])
})

test.each([
  ['UTC', 'UTC', 'UTC'],
  ['Europe/London', 'UTC', 'UTC+01:00'],
  ['America/New_York', 'UTC-05:00', 'UTC-04:00'],
  ['Asia/Kolkata', 'UTC+05:30', 'UTC+05:30'],
  ['Etc/GMT-8', 'UTC+08:00', 'UTC+08:00'],
  ['Mars/Olympus', '', ''],
  ['', '', ''],
])('%s is at %s in winter and at %s in summer', (id, winter, summer) => {
  const labels = ['2024-01-15', '2024-07-15'].map(day => timeZoneOffsetLabel(id, new Date(`${day}T12:00Z`)))
  expect(labels).toEqual([winter, summer])
})

test.each([
  [' Europe/Paris ', 'Europe/Paris'],
  ['utc+8', 'Etc/GMT-8'],
  ['GMT + 08:00', 'Etc/GMT-8'],
  ['UTC-0500', 'Etc/GMT+5'],
  ['GMT - 0', 'UTC'],
  ['UTC+14', 'Etc/GMT-14'],
  ['UTC+15', ''],
  ['UTC+5:30', ''],
  ['UTC+8 (Beijing)', ''],
  ['Paris time', ''],
  [undefined, ''],
])('reads %j as the zone "%s"', (raw, id) => {
  // Etc names reverse the sign, so 'utc+8' becomes 'Etc/GMT-8'. Offsets with odd minutes or beyond
  // 14 hours give an empty text.
  expect(normalizeTimeZoneId(raw)).toBe(id)
})
