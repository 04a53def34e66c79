/*
 * Checks the rule for missed meetings in named time zones, because a start without a zone and a
 * local midnight could each be read differently there.
 */
import { expect, test } from 'vitest'
import { runInZone } from '#tests/support/run-in-zone.ts'

test.each([
  ['Asia/Tokyo', '2026-12-30T05:00:00', '2026-12-30T04:50Z', false],
  ['Asia/Tokyo', '2026-12-30T05:00:00Z', '2026-12-30T04:50Z', false],
  ['Asia/Tokyo', '2026-12-30T05:00:00', '2026-12-30T06:01Z', true],
  // A whole day, as its date and as the user's own midnight.
  ['America/New_York', '2026-12-31T00:00:00', '2026-12-31T14:00Z', false],
  ['America/New_York', '2026-12-31T00:00:00Z', '2026-12-31T14:00Z', false],
  ['America/New_York', '2026-12-31T05:00:00Z', '2026-12-31T14:00Z', false],
  ['America/New_York', '2026-12-31T05:00:00Z', '2027-01-01T14:00Z', true],
  ['America/New_York', '', '2026-12-31T14:00Z', false],
])('in %s, the reminder of %s is missed at %s: %s', (zone, startsAt, now, isMissed) => {
  const module = new URL('missed-reminder.ts', import.meta.url)
  // `Date.parse` runs here, on times ending in Z, so the zone under test affects only how the rule
  // reads the start.
  const question = `rules.isMeetingMissed('${startsAt}', ${Date.parse(now)})`
  expect(runInZone(zone, module, question)).toBe(isMissed)
})
