/*
 * Checks the label of the campaign's last day and the once-a-day permission to animate. The first
 * must not depend on the local time zone, while the second follows the user's local date.
 */
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { runInZone } from '#tests/support/run-in-zone.ts'
import { campaignEndDateLabel, consumeClaimAnimationDay } from './campaign-days.ts'

test('the end is shown as the last full day of the campaign, in every time zone', () => {
  const module = new URL('./campaign-days.ts', import.meta.url)
  // These zones are 14 hours ahead of UTC and 10 behind, so a label in local time would differ
  // between them.
  for (const zone of ['Pacific/Kiritimati', 'Pacific/Honolulu'])
    expect(runInZone(zone, module, `rules.campaignEndDateLabel('2026-09-01T00:00:00Z', 'en', 'long')`)).toBe(
      'August 31',
    )
  // One millisecond past midnight, the exclusive end still covers a moment of September 1.
  expect(campaignEndDateLabel('2026-09-01T00:00:00.001Z', 'de', 'short')).toBe('1. Sept.')
  for (const nonsense of ['', 'soon']) expect(campaignEndDateLabel(nonsense, 'en', 'long')).toBeNull()
})

test('the claimable credits are animated once a day for each user and surface, even if nothing can be stored', () => {
  afterUse(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  vi.stubGlobal('localStorage', createMemoryStorage())
  vi.useFakeTimers({ now: new Date(2026, 7, 30, 23, 59), toFake: ['Date', 'Temporal'] })
  const ask = () => [
    consumeClaimAnimationDay('ada', 'modal'),
    consumeClaimAnimationDay('ada', 'banner'),
    consumeClaimAnimationDay('bo', 'modal'),
    consumeClaimAnimationDay(null, 'modal'),
  ]
  // The first round uses up the day, so the second gets only refusals.
  expect([ask(), ask()]).toEqual([
    [true, true, true, false],
    [false, false, false, false],
  ])
  vi.setSystemTime(new Date(2026, 7, 31, 0, 1))
  expect(ask()).toEqual([true, true, true, false])

  const refuse = () => {
    throw new Error('No storage')
  }
  vi.stubGlobal('localStorage', { getItem: refuse, setItem: refuse })
  // An unreadable day counts as not used.
  expect(consumeClaimAnimationDay('ada', 'modal')).toBe(true)
})
