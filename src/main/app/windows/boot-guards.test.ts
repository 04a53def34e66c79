/*
 * Drives the boot guards with fake timers and a test window that records in "told" what it was
 * asked to do. Reports to the tracker are collected beside it, so a test can compare actions and
 * events at an exact millisecond. The tracker and the timers are global, so they are set up before
 * a test and put back after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { installBootVisibilityGuards } from './boot-guards.ts'
import { notePageVisibility } from './page-visibility.ts'

let reports: unknown[] = []

beforeEach(() => {
  vi.useFakeTimers()
  reports = []
  setTracker({
    // Leaves out the two general properties, so that the expectations contain just the figures of
    // the guards.
    track: (name, { domain, event_version, ...figures } = {}) => void reports.push([name, figures]),
  })
})
afterEach(() => {
  setTracker(undefined)
  vi.useRealTimers()
})

test('a page that never loads is awaited, reloaded once and then given up', () => {
  const { window, told } = createTestWindow()
  installBootVisibilityGuards(window)
  // Checks that nothing happens up to one millisecond before the deadline, then exactly one report
  // at it. The splices empty both lists for the next step.
  const expectAfter = (ms: number, actions: string[], report: unknown) => {
    vi.advanceTimersByTime(ms - 1)
    expect([told, reports]).toEqual([[], []])
    vi.advanceTimersByTime(1)
    expect([told.splice(0), reports.splice(0)]).toEqual([actions, [report]])
  }
  expectAfter(3_000, ['show'], ['app_boot_fallback_show', { waited_ms: 3_000 }])
  // 3,000 + 12,000 ms is the fifteenth tick of the watchdog, the first multiple of 15,000. The
  // thirtieth finds the one reload used up, gives up and clears the interval.
  expectAfter(12_000, ['reload'], ['app_boot_load_reload', { waited_ms: 15_000, attempt: 1 }])
  expectAfter(15_000, [], ['app_boot_load_exhausted', { waited_ms: 30_000 }])
  expect(vi.getTimerCount()).toBe(0)
})

test('a page has its full time to load even if the machine sleeps meanwhile', () => {
  const { window, told } = createTestWindow()
  installBootVisibilityGuards(window)
  vi.advanceTimersByTime(5_000)
  // Each timer fires once then, however late it is.
  const { clock } = setTimeout as unknown as { clock: { jump(ms: number): void } }
  // An hour passes but adds one tick: 5 before it, 1 for the jump and 8 after it make 14. The
  // reload therefore comes one second later, with the fifteenth.
  clock.jump(3_600_000)
  vi.advanceTimersByTime(8_000)
  expect(told).toEqual(['show'])
  vi.advanceTimersByTime(1_000)
  expect(told).toEqual(['show', 'reload'])
})

test('a page that loads ends the watch, and its window is shown once', () => {
  const early = createTestWindow()
  installBootVisibilityGuards(early.window)
  early.emit('loaded')
  // The first "loaded" has removed the listeners, so the second has no effect.
  early.emit('loaded')
  expect(early.told).toEqual(['show'])

  const late = createTestWindow()
  installBootVisibilityGuards(late.window)
  // Without this note the late load would show the window a second time, because a window that was
  // shown but whose page is not visible is shown again.
  notePageVisibility(late.window, true)
  vi.advanceTimersByTime(20_000)
  late.emit('loaded')
  expect(late.told).toEqual(['show', 'reload'])

  const closed = createTestWindow()
  installBootVisibilityGuards(closed.window)
  void closed.window.close()
  const unseen = createTestWindow()
  installBootVisibilityGuards(unseen.window, { shouldShowOnBoot: () => false })
  unseen.emit('loaded')
  // The count covers the four windows of this test, so closing and loading must both have cleared
  // the fallback and the interval.
  expect([closed.told, unseen.told, vi.getTimerCount()]).toEqual([['close'], [], 0])
})
