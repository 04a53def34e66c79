/*
 * Makes test windows crash under fake timers and looks at the reloads they record and the notices
 * left for their pages. The count of crashes and the pending reload belong to one window, so a
 * second window serves as a control.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { installRendererCrashRecovery, takeCrashNotice } from './crash-recovery.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

test('each crash reloads the page, later each time, and leaves one notice', () => {
  const { window, told, emit } = createTestWindow()
  const other = createTestWindow()
  installRendererCrashRecovery(window)
  installRendererCrashRecovery(other.window)
  const crashAndWait = (delayMs: number) => {
    emit('crashed', 'killed', 9)
    // A crash while a reload is pending is taken as an echo: it neither raises the count nor
    // restarts the wait.
    emit('crashed', 'killed', 9)
    vi.advanceTimersByTime(delayMs - 1)
    expect(told).toEqual([])
    vi.advanceTimersByTime(1)
    expect(told.splice(0)).toEqual(['reload'])
    return takeCrashNotice(window)?.crashCount
  }
  expect([500, 2_000, 10_000, 30_000, 30_000].map(crashAndWait)).toEqual([1, 2, 3, 4, 5])
  // The gap runs from crash to crash: 30 seconds of the last wait plus these 5 minutes exceed the
  // limit, so the count restarts at 1 and the wait at 500 ms.
  vi.advanceTimersByTime(5 * 60_000)
  expect(crashAndWait(500)).toBe(1)
  expect([takeCrashNotice(window), takeCrashNotice(other.window), other.told]).toEqual([null, null, []])
})

test('a page that was asked to end, and a closed window, are not reloaded', async () => {
  const { window, told, emit } = createTestWindow()
  installRendererCrashRecovery(window)
  emit('crashed', 'normal', 0)
  expect(takeCrashNotice(window)).toBeNull()
  emit('crashed', 'crashed', 5)
  await window.close()
  // The second crash had scheduled a reload. Running the timers shows that closing the window has
  // cancelled it.
  vi.runAllTimers()
  expect(told).toEqual(['close'])
})
