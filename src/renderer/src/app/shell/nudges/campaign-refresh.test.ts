/*
 * Checks the cooldown with a clock that the test sets minute by minute.
 */
import { expect, test } from 'vitest'
import { createCampaignRefresh } from './campaign-refresh.ts'

test('a promotion is refreshed now and then, at once when required, and never while it cannot be shown', () => {
  const minutes: number[] = []
  let [minute, canRefresh] = [0, false]
  const refresh = createCampaignRefresh({
    canRefresh: () => canRefresh,
    refresh: () => minutes.push(minute),
    now: () => minute * 60_000,
  })
  refresh({ isForced: true })
  canRefresh = true
  for (minute = 1; minute <= 12; minute++) refresh({ isForced: minute === 5 })
  refresh()
  for (minute = 14; minute <= 16; minute++) refresh()
  // The forced call in minute 5 restarts the ten minutes, so 13 and 14 are too early and 15 is
  // due.
  expect(minutes).toEqual([1, 5, 15])
})
