/*
 * Drives the badge controller with a manual clock and hand-settled counts, so that a test decides
 * when the delay ends and when a count finishes. Each call of compute adds an open promise to
 * counts, whose length thus tells how many counts were begun. All numbers meant for the badge land
 * in reports, in order.
 */
import { expect, test } from 'vitest'
import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { createNotificationBadgeController } from './badge-controller.ts'

const openBadge = (firstMode: MailNotificationMode) => {
  const clock = manualClock()
  const reports: number[] = []
  const errors: unknown[] = []
  const counts: PromiseWithResolvers<number>[] = []
  const state = { mode: firstMode }
  const badge = createNotificationBadgeController({
    getMode: () => state.mode,
    compute() {
      const count = Promise.withResolvers<number>()
      counts.push(count)
      return count.promise
    },
    report: count => reports.push(count),
    onError: error => errors.push(error),
    clock,
  })
  return { badge, clock, reports, errors, counts, state }
}

test('outside the category modes, the badge shows the count of the windows, also from before the start', async () => {
  const { badge, clock, reports, counts, state } = openBadge('all')
  badge.setLegacyCount(4)
  expect(reports).toEqual([])
  badge.start()
  badge.setLegacyCount(5)
  state.mode = 'vedovud_important'
  badge.refresh()
  // In a category mode the 6 is only stored. It shows up once the mode is 'all' again, as the last
  // of the five reports.
  badge.setLegacyCount(6)
  await clock.advance(1000)
  counts[0]?.resolve(2)
  await clock.advance(0)
  state.mode = 'all'
  badge.refresh()
  expect(reports).toEqual([4, 5, 0, 2, 6])
  badge.stop()
  badge.start()
  // Stopping reports 0 and also forgets the stored 6, so the next start reports 0 as well.
  expect(reports.slice(5)).toEqual([0, 0])
})

test('many changes at once are counted once, and an outdated count is repeated and never shown', async () => {
  const { badge, clock, reports, errors, counts } = openBadge('vedovud_needs_you')
  badge.start()
  // Each refresh arms the timer anew, so 2199 ms pass without a count; one more millisecond
  // completes the second after the last refresh.
  for (const pauseMs of [600, 600, 999]) {
    badge.refresh()
    await clock.advance(pauseMs)
  }
  expect(counts).toHaveLength(0)
  await clock.advance(1)
  expect(counts).toHaveLength(1)

  badge.refresh()
  await clock.advance(1000)
  expect(counts).toHaveLength(1)
  // The refresh during this count made the 7 outdated. It is dropped, and the repeat waits another
  // full second.
  counts[0]?.resolve(7)
  await clock.advance(1000)
  counts[1]?.resolve(3)
  await clock.advance(0)
  expect(reports).toEqual([0, 3])

  badge.refresh()
  await clock.advance(1000)
  counts[2]?.reject(new Error('no database'))
  await clock.advance(0)
  expect([reports, errors]).toEqual([[0, 3], [new Error('no database')]])

  badge.refresh()
  await clock.advance(1000)
  badge.stop()
  counts[3]?.resolve(9)
  await clock.advance(5000)
  expect(reports).toEqual([0, 3, 0])
})
