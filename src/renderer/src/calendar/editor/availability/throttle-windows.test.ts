/*
 * Checks that a throttled answer is kept for its group until the window ends, and that answers are
 * applied by request number and not by order of arrival.
 */
import { expect, test } from 'vitest'
import { AvailabilityThrottleWindows } from './throttle-windows.ts'

const answer = (throttled: boolean) =>
  ({ schedules: [], suggestions: [], queried: 0, total: 1, coverage: 'partial', throttled }) as const

test('a group pauses until its window ends, and only newer answers change that', () => {
  const windows = new AvailabilityThrottleWindows()
  const [first, second, third, fourth] = Array.from({ length: 4 }, () => windows.begin('a')) as [
    number,
    number,
    number,
    number,
  ]
  windows.settle('a', second, answer(true), 1000)
  // The first request was overtaken by the second, so its answer must not end the pause.
  windows.settle('a', first, answer(false), 1000)
  windows.settle('a', third, null, 1000)
  expect(windows.lookup('a', 999)).toEqual(answer(true))
  expect(windows.lookup('b', 999)).toBeNull()
  windows.settle('a', fourth, answer(false), 1000)
  expect(windows.lookup('a', 999)).toBeNull()
  windows.settle('a', windows.begin('a'), answer(true), 1000)
  // The end is exclusive: at exactly 1000 the pause is over.
  expect(windows.lookup('a', 1000)).toBeNull()
})
