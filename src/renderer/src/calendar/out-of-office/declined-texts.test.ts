/*
 * Checks the texts of a declined meeting with fixed inputs: its time in a given zone and language,
 * and its organiser from whatever parts are known.
 */
import { expect, test } from 'vitest'
import { declinedOrganiser, declinedTime } from './declined-texts.ts'

// Berlin is two hours ahead of UTC in May, so 21:00Z to 23:00Z crosses midnight and the end gets
// its own day. Times without a zone are read as Berlin time.
test.each([
  ['Wed, May 8, 11:00 AM – 12:30 PM', '2024-05-08T09:00:00Z', '2024-05-08T10:30:00Z'],
  ['Wed, May 8, 11:00 PM – Thu, May 9, 1:00 AM', '2024-05-08T21:00:00Z', '2024-05-08T23:00:00Z'],
  ['Wed, May 8, 9:00 AM – 10:30 AM', '2024-05-08T09:00:00', '2024-05-08T10:30:00'],
  ['', 'soon', '2024-05-08T10:30:00Z'],
  ['', '2024-05-08T09:00:00Z', ''],
])('%s', (expected, start, end) => {
  // The formatter may put a narrow no-break space before AM and PM, depending on its language
  // data.
  expect(declinedTime({ start, end }, 'Europe/Berlin', 'en-US').replaceAll('\u202f', ' ')).toBe(expected)
})

test.each([
  [' Ben ', 'ben@example.com', 'Ben <ben@example.com>'],
  ['BEN@example.com', 'ben@example.com', 'BEN@example.com'],
  [null, ' ben@example.com', 'ben@example.com'],
  ['Ben', null, 'Ben'],
  [null, null, ''],
])('the organiser %s with %s is shown as "%s"', (organizerName, organizerEmail, expected) => {
  expect(declinedOrganiser({ organizerName, organizerEmail })).toBe(expected)
})
